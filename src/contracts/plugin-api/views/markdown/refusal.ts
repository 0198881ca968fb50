/** Why a step of the Markdown pipeline said no: a code, and a sentence for the log. */
export interface PluginMarkdownRefusal<Reason extends string = string> {
  readonly reason: Reason;
  readonly detail: string;
}

/** The answer of a step that went through. */
export type Unrefused<Members> = Readonly<Members> & { readonly reason: null; readonly detail: null };

export function refusal<Reason extends string>(reason: Reason, detail: string): PluginMarkdownRefusal<Reason> {
  return Object.freeze({ reason, detail });
}

export function unrefused<Members extends object>(members: Members): Unrefused<Members> {
  return Object.freeze({ ...members, reason: null, detail: null });
}

/** No message brings more. A longer list is one without elements, which would take minutes to walk. */
const MAX_LISTED = 2 ** 20;

/** What is no list counts as an empty one. */
export function listed<Item = unknown>(value: readonly Item[] | null | undefined): readonly Item[];
export function listed(value: unknown): readonly unknown[];
export function listed(value: unknown): readonly unknown[] {
  return Array.isArray(value) && value.length <= MAX_LISTED ? value : [];
}
