/** The body of a snippet: text with tab stops `$1`, `${1}` and `${1:placeholder}`, where `$$` is a dollar sign. */

export const MAX_SNIPPET_BODY_CHARS = 8192;
/** The highest number of a stop, and the most stops of one template. */
export const MAX_SNIPPET_TEMPLATE_STOPS = 32;

export interface SnippetStop {
  readonly number: number;
  /** What the stop selects in the template's text, in UTF-16 units. */
  readonly from: number;
  readonly to: number;
}

export interface SnippetTemplate {
  readonly text: string;
  /** By their place, then by their number. */
  readonly stops: readonly SnippetStop[];
  readonly finalStop: 0 | null;
}

export type SnippetFault =
  | 'empty'
  | 'length'
  | 'control'
  | 'brace'
  | 'stopNumber'
  | 'placeholder'
  | 'duplicateStop'
  | 'variable'
  | 'stops';

/** Below the blank, only tab and line feed are text. */
const CONTROL_CHARACTER = /[^\t\n -\uffff]/;
const STOP_NUMBER = /^[0-9]{1,3}/;

/** What a dollar sign begins: a text, which a stop selects if there is a number. */
interface Construct {
  readonly length: number;
  readonly text: string;
  readonly number?: number;
}

export function parseSnippetTemplate(
  body: unknown,
): { readonly ok: true; readonly template: SnippetTemplate } | { readonly ok: false; readonly reason: SnippetFault } {
  const refuse = (reason: SnippetFault) => ({ ok: false, reason }) as const;
  if (typeof body !== 'string' || body === '') return refuse('empty');
  if (body.length > MAX_SNIPPET_BODY_CHARS) return refuse('length');
  if (CONTROL_CHARACTER.test(body)) return refuse('control');

  const stops: SnippetStop[] = [];
  let text = '';
  let position = 0;
  for (let dollar = body.indexOf('$'); dollar >= 0; dollar = body.indexOf('$', position)) {
    text += body.slice(position, dollar);
    const construct = readConstruct(body.slice(dollar));
    if (typeof construct === 'string') return refuse(construct);
    const { number } = construct;
    if (number !== undefined) {
      if (number > MAX_SNIPPET_TEMPLATE_STOPS) return refuse('stopNumber');
      if (stops.some((stop) => stop.number === number)) return refuse('duplicateStop');
      stops.push({ number, from: text.length, to: text.length + construct.text.length });
    }
    text += construct.text;
    position = dollar + construct.length;
  }
  if (stops.length > MAX_SNIPPET_TEMPLATE_STOPS) return refuse('stops');
  stops.sort((left, right) => left.from - right.from || left.number - right.number);
  const finalStop = stops.some((stop) => stop.number === 0) ? 0 : null;
  return { ok: true, template: { text: text + body.slice(position), stops, finalStop } };
}

function readConstruct(rest: string): Construct | SnippetFault {
  if (rest.startsWith('$$')) return { length: 2, text: '$' };
  if (rest.startsWith('${')) {
    const end = rest.indexOf('}');
    if (end < 0) return 'brace';
    const [digits = '', ...pieces] = rest.slice(2, end).split(':');
    if (STOP_NUMBER.exec(digits)?.[0] !== digits) return 'stopNumber';
    const text = pieces.join(':');
    return text.includes('$') ? 'placeholder' : { length: end + 1, text, number: Number(digits) };
  }
  const digits = STOP_NUMBER.exec(rest.slice(1))?.[0];
  if (digits) return { length: 1 + digits.length, text: '', number: Number(digits) };
  return /^\$[A-Za-z_]/.test(rest) ? 'variable' : { length: 1, text: '$' };
}
