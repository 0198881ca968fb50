/** How the registries of host services and native profiles say no: as a value, never by throwing. */
export interface PluginHostRefusal<Code extends string = string> {
  readonly ok: false;
  readonly code: Code;
  readonly detail: string;
}

export function hostRefusal<Code extends string>(code: Code, detail: string): PluginHostRefusal<Code> {
  return Object.freeze({ ok: false, code, detail });
}
