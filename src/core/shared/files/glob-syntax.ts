/** One piece of a glob, in the order in which it is matched. */
export type GlobNode =
  | { readonly kind: 'text'; readonly text: string }
  /** "?": one character of a name. */
  | { readonly kind: 'character' }
  /** "[a-z]": one character of a class, "/" included; `source` is the class of an expression. */
  | { readonly kind: 'class'; readonly source: string }
  /** "*": any run of characters of a name. */
  | { readonly kind: 'name-run' }
  /** "**" before "/": any number of whole leading directories. */
  | { readonly kind: 'directories' }
  /** "**" elsewhere: any run of characters. */
  | { readonly kind: 'any-run' }
  /** "{a,b}": one of several globs. */
  | { readonly kind: 'choice'; readonly options: readonly (readonly GlobNode[])[] };

export function parseGlob(glob: string): readonly GlobNode[] {
  const nodes: GlobNode[] = [];
  let at = 0;
  while (at < glob.length) {
    const { node, length } = readNode(glob, at);
    append(nodes, node);
    at += length;
  }
  return nodes;
}

function readNode(glob: string, at: number): { node: GlobNode; length: number } {
  if (glob.startsWith('**/', at)) return { node: { kind: 'directories' }, length: 3 };
  if (glob.startsWith('**', at)) return { node: { kind: 'any-run' }, length: 2 };
  const character = glob.charAt(at);
  if (character === '*') return { node: { kind: 'name-run' }, length: 1 };
  if (character === '?') return { node: { kind: 'character' }, length: 1 };
  if (character === '{') {
    const end = glob.indexOf('}', at);
    if (end > at) {
      const options = glob
        .slice(at + 1, end)
        .split(',')
        .map(parseGlob);
      return { node: { kind: 'choice', options }, length: end + 1 - at };
    }
  }
  if (character === '[') {
    const end = glob.indexOf(']', at);
    if (end > at + 1) {
      const source = classSource(glob.slice(at + 1, end));
      return { node: { kind: 'class', source }, length: end + 1 - at };
    }
  }
  return { node: { kind: 'text', text: character }, length: 1 };
}

/** Neighbouring runs that say the same are merged: matching "**\/**\/**\/x" would try them all. */
function append(nodes: GlobNode[], node: GlobNode): void {
  const last = nodes.at(-1);
  if (last?.kind === 'text' && node.kind === 'text') {
    nodes[nodes.length - 1] = { kind: 'text', text: last.text + node.text };
  } else if (last && isRun(last) && isRun(node) && (last.kind === 'any-run' || node.kind === 'any-run')) {
    nodes[nodes.length - 1] = { kind: 'any-run' };
  } else if (last?.kind !== 'directories' || node.kind !== 'directories') {
    nodes.push(node);
  }
}

export function isRun(node: GlobNode): boolean {
  return node.kind === 'name-run' || node.kind === 'any-run' || node.kind === 'directories';
}

function classSource(text: string): string {
  const negated = text.length > 1 && (text.startsWith('!') || text.startsWith('^'));
  const members = (negated ? text.slice(1) : text).replaceAll(/[\\[^]/g, String.raw`\$&`);
  return `[${negated ? '^' : ''}${members}]`;
}
