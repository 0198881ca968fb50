/**
 * Lets the process go on when nobody reads its output any more, as after its terminal was closed. Otherwise every line
 * is a failure, which is told in a line.
 */
export function outliveOutputReaders(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined);
}
