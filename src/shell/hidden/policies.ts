import type { SchemeResponse } from '#contracts/shared/shell/index.ts';

const POLICY = 'content-security-policy';
const DOCTYPE = /^\uFEFF?\s*<!doctype[^>]*>/i;

/** The same response with the addresses in its policy as the page knows them. */
export function withServedPolicy(response: SchemeResponse, served: (url: string) => string): SchemeResponse {
  const headers = Object.entries(response.headers).map(([name, value]) => [
    name.toLowerCase(),
    name.toLowerCase() === POLICY ? value.replace(/[^\s;,]+/g, (source) => served(source)) : value,
  ]);
  return { ...response, headers: Object.fromEntries(headers) };
}

/**
 * A hidden page's document. Its header lets the shell's world open its socket before anything is parsed; its first
 * element takes that right back, also from the workers that inherit the document's policy.
 */
export function withHostSocket(document: SchemeResponse, port: number): SchemeResponse {
  const directives = (document.headers[POLICY] ?? '').split(';').map((directive) => directive.trim());
  const isConnect = (directive: string): boolean => /^connect-src\b/i.test(directive);
  const wanted = directives.find(isConnect) ?? "connect-src 'none'";
  const widened = `${wanted.replace(/\s+'none'/, '')} ws://127.0.0.1:${port}`;
  const policy = [...directives.filter((directive) => directive !== '' && !isConnect(directive)), widened].join('; ');
  const text = new TextDecoder().decode(document.body);
  const start = DOCTYPE.exec(text)?.[0] ?? '';
  const element = `<meta http-equiv="${POLICY}" content="${wanted.replaceAll('"', '')}">`;
  return {
    ...document,
    headers: { ...document.headers, [POLICY]: policy },
    body: Buffer.from(start + element + text.slice(start.length)),
  };
}
