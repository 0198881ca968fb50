const IMPORT = /@import\s+[^;}]*(?:;|$)/gi;
const URL_REFERENCE = /url\([^)]*\)/gi;
const LOCAL_REFERENCE = /^url\(\s*(["']?)#[a-z_][\w:.-]*\1\s*\)$/i;
const SCRIPT_CALL = /(?:expression|javascript|vbscript)\s*\([^)]*\)/gi;
const COMMENT = /\/\*[\s\S]*?(?:\*\/|$)/g;
const ESCAPE = /\\(?:([0-9a-f]{1,6})[ \t\n]?|([\s\S]))/gi;

/** What makes style rules run something or fetch another sheet. */
export const ACTIVE_CSS = /expression\s*\(|(?:java|vb)script\s*:|@import|-moz-binding|behaviou?r\s*:/i;
/** A reference to anything outside the drawing. */
export const EXTERNAL_CSS_URL = /url\((?!\s*(["']?)#[a-z_][\w:.-]*\1\s*\))|(?:image(?:-set)?|src)\(\s*["']/i;

/** Inside a shadow root it asks for the attributes of whatever stands around the drawing. */
const OUTSIDE = /:host/i;

/** Style rules or declarations that are safe to keep; an empty text when they hide what they do. */
export function sanitizeCss(value: string | null | undefined): string {
  const kept = (value ?? '')
    .replace(IMPORT, '')
    .replace(URL_REFERENCE, (reference) => (LOCAL_REFERENCE.test(reference) ? reference : 'none'))
    .replace(SCRIPT_CALL, '');
  const readable = withoutCssEscapes(kept.replace(COMMENT, ''));
  return [ACTIVE_CSS, EXTERNAL_CSS_URL, OUTSIDE].some((pattern) => pattern.test(readable)) ? '' : kept;
}

/** The text that the browser reads where CSS escapes characters. */
export function withoutCssEscapes(text: string): string {
  return text.replace(ESCAPE, (_, digits: string | undefined, character: string | undefined) => {
    if (digits === undefined) return character ?? '';
    const code = Number.parseInt(digits, 16);
    return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : '';
  });
}
