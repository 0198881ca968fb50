const MARKDOWN_FILE = /\.(?:md|markdown|mkd|mkdn|mdown)$/i;

/** Whether a file name tells Markdown, and so a document that has a preview. */
export function isMarkdownFile(fileName: string): boolean {
  return MARKDOWN_FILE.test(fileName);
}
