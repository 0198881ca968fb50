/** A replacement whose "$1", "$<name>", "$&" and "$$" stand for parts of a match. */
export function expandReplacement(template: string, match: RegExpExecArray): string {
  return template.replace(
    /\$(?:([$&])|<([^>]*)>|(\d{1,2}))/g,
    (_token, sign: string | undefined, name: string | undefined, number: string | undefined) => {
      if (sign !== undefined) return sign === '$' ? '$' : match[0];
      return (name === undefined ? match[Number(number)] : match.groups?.[name]) ?? '';
    },
  );
}
