import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { memberOf } from '../member-of.ts';

const MAX_LINK_LENGTH = 2048;

/** Answers the diagnostic as the person shall read it, or null for one that they shall not see. */
export type DiagnosticTransform = (diagnostic: LspDiagnostic) => LspDiagnostic | null;

/** One step for each entry, kept or not. Anything but a list has no diagnostics. */
export function* sanitizeDiagnosticSteps(
  raw: unknown,
  transform?: DiagnosticTransform,
): Generator<void, LspDiagnostic[], void> {
  const diagnostics: LspDiagnostic[] = [];
  for (const entry of Array.isArray(raw) ? raw : []) {
    const clean = sanitizeDiagnostic(entry);
    const kept = clean && transform ? transform(clean) : clean;
    if (kept) diagnostics.push(kept);
    yield;
  }
  return diagnostics;
}

function sanitizeDiagnostic(entry: unknown): LspDiagnostic | null {
  if (!isPlainRecord(entry)) return null;
  const { range, message, severity, code, codeDescription, source, relatedInformation, tags, data } = entry;
  if (!['start', 'end'].every((side) => Number.isInteger(memberOf(range, side, 'line')))) return null;
  return {
    range: range as LspRange,
    message: typeof message === 'string' ? message : '',
    ...(typeof severity === 'number' && severity >= 1 && severity <= 4 && { severity }),
    ...((typeof code === 'string' || typeof code === 'number') && { code }),
    ...descriptionOf(codeDescription),
    ...(typeof source === 'string' && { source }),
    ...(Array.isArray(relatedInformation) && { relatedInformation }),
    ...(Array.isArray(tags) && { tags }),
    ...(data !== undefined && { data }),
  };
}

/** Only pages that anybody can read: the person opens it with a click. */
function descriptionOf(description: unknown): Pick<LspDiagnostic, 'codeDescription'> {
  const href = memberOf(description, 'href');
  return typeof href === 'string' && href.length <= MAX_LINK_LENGTH && URL.parse(href)?.protocol === 'https:'
    ? { codeDescription: { href } }
    : {};
}
