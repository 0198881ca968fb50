import type { Node } from 'jsonc-parser';

const INDENT = '  ';
/** Blanks and comments may stand before it. */
const COMMA = /(?:\s|\/\/[^\n]*|\/\*[^]*?\*\/)*,/y;

/**
 * Adds an entry at the end of a list or record in a text with comments, and leaves every other character as it is.
 * `entry` is JSON, with the member's name before it where it goes into a record.
 */
export function insertLast(text: string, container: Node, entry: string): string {
  const eol = text.includes('\r\n') ? '\r\n' : '\n';
  const last = container.children?.at(-1);
  const isOnOwnLine = last !== undefined && text.slice(lineStart(text, last.offset), last.offset).trim() === '';
  const outer = /^[ \t]*/.exec(text.slice(lineStart(text, container.offset)))?.[0] ?? '';
  const indent = last && isOnOwnLine ? text.slice(lineStart(text, last.offset), last.offset) : outer + INDENT;
  const added = `${eol}${indent}${entry.replaceAll('\n', eol + indent)}`;
  if (!last) {
    const start = container.offset + 1;
    const rest = text.slice(start);
    // A closing bracket on the same line gets one of its own.
    const closing = /^[ \t]*[\]}]/.test(rest) ? eol + outer : '';
    return `${text.slice(0, start)}${added}${closing}${closing ? rest.trimStart() : rest}`;
  }
  const end = last.offset + last.length;
  const comma = commaAfter(text, end);
  const at = comma ?? end;
  const rest = text.slice(at);
  const closing = isOnOwnLine || !/^[ \t]*[\]}]/.test(rest) ? '' : eol + outer;
  return `${text.slice(0, at)}${comma === null ? ',' : ''}${added}${closing}${closing ? rest.trimStart() : rest}`;
}

function lineStart(text: string, offset: number): number {
  return text.lastIndexOf('\n', offset - 1) + 1;
}

/** Where a comma that follows ends; null when the list or record is closed first. */
function commaAfter(text: string, offset: number): number | null {
  COMMA.lastIndex = offset;
  return COMMA.test(text) ? COMMA.lastIndex : null;
}
