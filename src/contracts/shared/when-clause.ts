/**
 * When-clauses: small conditions over context keys, such as `editor-focus && !terminal-focus`, that say when a command,
 * a key or a menu entry applies.
 */
export type WhenClause =
  | { readonly kind: 'key'; readonly key: string }
  | { readonly kind: 'not'; readonly operand: WhenClause }
  | { readonly kind: 'and' | 'or'; readonly operands: readonly [WhenClause, WhenClause] };

/** Lower-case words joined by "-". */
export const CONTEXT_KEY_RE = /^[a-z][a-z0-9]*(?:[-.][a-z0-9]+)*$/;
/** Far more than a person writes; a manifest with more is broken or hostile. */
export const MAX_WHEN_CLAUSE_CHARS = 1024;
export const MAX_WHEN_CLAUSE_TOKENS = 128;

const TOKEN = /[ \t]*(&&|\|\||[!()]|[A-Za-z0-9_.-]+)[ \t]*/y;

/** Null for anything that is no well-formed clause. */
export function parseWhenClause(source: unknown): WhenClause | null {
  if (typeof source !== 'string' || source.length > MAX_WHEN_CLAUSE_CHARS) return null;
  const tokens = tokenize(source);
  if (!tokens || tokens.length > MAX_WHEN_CLAUSE_TOKENS) return null;
  let position = 0;

  function take(token: string): boolean {
    if (tokens?.[position] !== token) return false;
    position += 1;
    return true;
  }
  function joined(kind: 'and' | 'or', operator: string, operand: () => WhenClause | null): WhenClause | null {
    let left = operand();
    while (left && take(operator)) {
      const right = operand();
      left = right && { kind, operands: [left, right] };
    }
    return left;
  }
  function unary(): WhenClause | null {
    if (take('!')) {
      const operand = unary();
      return operand && { kind: 'not', operand };
    }
    if (take('(')) {
      const inner = either();
      return take(')') ? inner : null;
    }
    const key = tokens?.[position];
    if (key === undefined || !CONTEXT_KEY_RE.test(key)) return null;
    position += 1;
    return { kind: 'key', key };
  }
  const both = (): WhenClause | null => joined('and', '&&', unary);
  const either = (): WhenClause | null => joined('or', '||', both);

  const clause = either();
  return position === tokens.length ? clause : null;
}

/** A key is true only when `read` answers exactly true. */
export function evaluateWhenClause(clause: WhenClause, read: (key: string) => unknown): boolean {
  switch (clause.kind) {
    case 'key':
      return read(clause.key) === true;
    case 'not':
      return !evaluateWhenClause(clause.operand, read);
    case 'and':
      return clause.operands.every((operand) => evaluateWhenClause(operand, read));
    case 'or':
      return clause.operands.some((operand) => evaluateWhenClause(operand, read));
  }
}

/** Each key once, from left to right. */
export function whenClauseContextKeys(clause: WhenClause): string[] {
  if (clause.kind === 'key') return [clause.key];
  const operands = clause.kind === 'not' ? [clause.operand] : clause.operands;
  return [...new Set(operands.flatMap(whenClauseContextKeys))];
}

function tokenize(source: string): readonly string[] | null {
  const tokens: string[] = [];
  for (let position = 0; position < source.length; position = TOKEN.lastIndex) {
    TOKEN.lastIndex = position;
    const token = TOKEN.exec(source)?.[1];
    if (token === undefined) return null;
    tokens.push(token);
  }
  return tokens;
}
