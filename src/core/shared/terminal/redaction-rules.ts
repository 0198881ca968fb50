/** Stands in place of a secret. */
export const PLACEHOLDER = '[redacted]';

export interface RedactionRule {
  /** What the rule finds, as placeholders and lists name it. */
  readonly kind: string;
  /** Global. Every repetition in it is bounded or stops at a sign that can't begin a match again. */
  readonly pattern: RegExp;
  /** The match with the placeholder in place of the secret; without it the whole match is one. */
  readonly replace?: (match: string, ...groups: readonly string[]) => string;
}

const SECRET_NAME =
  '[\\w.-]{0,64}(?:passw(?:or)?d|passphrase|secret|token|api[_-]?key|access[_-]?key|credential)[\\w.-]{0,64}';
const LABEL = `(?<![\\w.-])${SECRET_NAME}["']?[ \\t]*`;
const HEADER = '-----BEGIN [A-Z\\d ]{0,40}PRIVATE KEY(?: BLOCK)?-----';

export const PRIVATE_KEY_RULE: RedactionRule = {
  kind: 'private-key',
  pattern: new RegExp(`${HEADER}(?:[^-]|-(?!----))*-----END [A-Z\\d ]{0,40}PRIVATE KEY(?: BLOCK)?-----`, 'g'),
};

const keepLabel = (match: string, label = '', secret = ''): string =>
  label + PLACEHOLDER + match.slice(label.length + secret.length);

/** In this order: what has a form of its own first, then what only its name gives away. */
export const RULES: readonly RedactionRule[] = [
  PRIVATE_KEY_RULE,
  {
    kind: 'url-credentials',
    pattern: /\b([a-z][a-z\d+.-]{0,30}:\/\/[^\s/:@]{0,256}:)(?!\[redacted)([^\s/@]{1,1024})@/gi,
    replace: keepLabel,
  },
  { kind: 'jwt', pattern: /\beyJ[\w-]{8,}\.eyJ[\w-]{8,}\.[\w-]{8,}/g },
  { kind: 'github-token', pattern: /\b(?:gh[pousr]_[A-Za-z\d]{20,255}|github_pat_\w{20,255})/g },
  { kind: 'gitlab-token', pattern: /\bgl(?:pat|dt|rt|ptt)-[\w-]{20,255}/g },
  { kind: 'aws-key', pattern: /\b(?:AKIA|ASIA)[A-Z\d]{16}\b/g },
  { kind: 'google-key', pattern: /\bAIza[\w-]{35}/g },
  { kind: 'slack-token', pattern: /\bxox[abeoprs]-[A-Za-z\d-]{10,255}/g },
  { kind: 'stripe-key', pattern: /\b[rs]k_(?:live|test)_[A-Za-z\d]{16,255}/g },
  { kind: 'npm-token', pattern: /\bnpm_[A-Za-z\d]{36}\b/g },
  { kind: 'api-key', pattern: /\bsk-[A-Za-z\d][\w-]{18,255}/g },
  {
    kind: 'authorization',
    pattern:
      /(\bauthorization["']?[ \t]*[:=][ \t]*["']?(?:(?:basic|bearer|digest|token)[ \t]+)?)(?!\[redacted)([^\s"',]{4,})/gi,
    replace: keepLabel,
  },
  {
    kind: 'bearer-token',
    pattern: /(\bbearer[ \t]+)(?!\[redacted)([\w.~+/=-]{8,})/gi,
    replace: keepLabel,
  },
  {
    kind: 'labelled-secret',
    pattern: new RegExp(
      `(${LABEL}(?::|=>?)[ \\t]*["']?)(?!\\[redacted)((?<=")[^"\\n]+|(?<=')[^'\\n]+|[^\\s"',;&]+)`,
      'gi',
    ),
    replace: keepLabel,
  },
  {
    kind: 'secret-option',
    pattern: new RegExp(
      `((?<!\\S)--?${SECRET_NAME}[ \\t]+["']?)(?![-[])((?<=")[^"\\n]+|(?<=')[^'\\n]+|[^\\s"']+)`,
      'gi',
    ),
    replace: keepLabel,
  },
];

/** Rules whose matches may hold white space, so that a text cut between words could split them. */
export const SPANNING_KINDS: ReadonlySet<string> = new Set([
  PRIVATE_KEY_RULE.kind,
  'authorization',
  'bearer-token',
  'labelled-secret',
  'secret-option',
]);

export const KEY_HEADER = new RegExp(HEADER, 'g');

/** A header that the end of the text cuts off. */
export const OPEN_KEY_HEADER = /-----BEGIN [A-Z\d ]{0,60}-{0,4}$/;

/** A secret's name at the end of the text: its value, or the rest of it, is still to come. */
export const OPEN_LABEL = new RegExp(
  `(?:${LABEL}|\\b(?:authorization["']?|bearer)[ \\t]*)(?:(?::|=>?)?[ \\t]*(?:(?:basic|bearer|digest|token)[ \\t]*)?(?:"[^"\\n]*|'[^'\\n]*|\\S*))$`,
  'i',
);
