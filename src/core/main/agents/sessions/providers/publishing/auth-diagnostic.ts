import { AUTH_SEARCH_DEPTH } from '../limits.ts';

const AUTH_TEXT =
  /\bunauthori[sz]ed\b|\bunauthenticated\b|\bauthentication[_ ](?:error|failed|required)|\binvalid[_ ](?:x-)?api[_ -]?key\b|\bnot (?:logged|signed) in\b|\b(?:log|sign) in (?:again|first|to continue)\b|\b(?:HTTP|status|error:?) 401\b/i;
/** Names of what may quote anything: a place in the code, or the person's own words. */
const AUTH_IGNORED_KEY = /^(?:stack|cwd|path|file|uuid|prompt|input|.*id)$/i;

/** Whether a tool's error says that the person has to log in again. */
export function authDiagnostic(value: unknown, depth = 0): boolean {
  if (typeof value === 'string') return AUTH_TEXT.test(value);
  if (typeof value !== 'object' || value === null || depth > AUTH_SEARCH_DEPTH) return false;
  return Object.entries(value).some(([name, member]: [string, unknown]) => {
    if (typeof member === 'number') return member === 401 && /status/i.test(name);
    if (typeof member === 'string') return !AUTH_IGNORED_KEY.test(name) && AUTH_TEXT.test(member);
    return authDiagnostic(member, depth + 1);
  });
}
