const SEPARATOR = /[\u2028\u2029]/g;

/** A value as one line for another program. Some readers, Node's own among them, break lines at separators too. */
export function jsonLine(value: unknown): string {
  const escaped = (unit: string): string => String.raw`\u${unit.charCodeAt(0).toString(16)}`;
  return `${JSON.stringify(value).replace(SEPARATOR, escaped)}\n`;
}
