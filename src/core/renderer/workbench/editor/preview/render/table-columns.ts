/** Rows that tell how wide the columns of a long table should be. */
const MEASURED_ROWS = 200;
/** A table with more columns has no good widths anyway. */
const MOST_COLUMNS = 64;
/** Text beyond this breaks into lines rather than taking room from other columns. */
const WIDEST_TEXT = 60;
const NARROWEST_TEXT = 6;

/** A long table is laid out in pieces; this gives its columns the same width in each, by the length of their texts. */
export function tableColumns(table: string): string {
  const widths: number[] = [];
  let rows = 0;
  for (const [row] of table.matchAll(/<tr>[\s\S]*?<\/tr>/g)) {
    const cells = row.matchAll(/<t[hd][^>]*>([\s\S]*?)<\/t[hd]>/g);
    for (const [column, [, cell]] of [...cells].entries()) {
      const length = cell!.replaceAll(/<[^>]*>/g, '').replaceAll(/&\w+;/g, '_').length;
      widths[column] = Math.min(WIDEST_TEXT, Math.max(widths[column] ?? NARROWEST_TEXT, length));
    }
    rows++;
    if (rows === MEASURED_ROWS) break;
  }
  if (widths.length > MOST_COLUMNS) return '';
  const sum = widths.reduce((total, width) => total + width, 0);
  const columns = widths.map((width) => `<col style="width:${((100 * width) / sum).toFixed(2)}%">`);
  return `<colgroup>${columns.join('')}</colgroup>`;
}
