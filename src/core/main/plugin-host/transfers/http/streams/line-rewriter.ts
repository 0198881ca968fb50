/** Rewrites whole lines only: a text that is cut anywhere could hide what is to be changed. */
export function createLineRewriter(rewrite: (text: string) => string) {
  let held = '';
  return {
    /** The rewritten lines that are complete by now, with their line feeds. */
    push(chunk: string): string {
      held += chunk;
      const end = held.lastIndexOf('\n') + 1;
      if (end === 0) return '';
      const lines = held.slice(0, end);
      held = held.slice(end);
      return rewrite(lines);
    },
    /** The rest, at the end of the stream. */
    flush(): string {
      const rest = held;
      held = '';
      return rest === '' ? '' : rewrite(rest);
    },
  };
}
