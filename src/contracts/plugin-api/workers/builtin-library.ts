interface BuiltinLibrary {
  /** The SHA-256 of `assets` as compact JSON. */
  readonly digest: string;
  readonly assets: readonly { readonly file: string; readonly digest: string; readonly length: number }[];
}

/** The pinned modules that a product's own plugins may import. This product ships none. */
export const PLUGIN_BUILTIN_STD: BuiltinLibrary = Object.freeze({
  digest: '4f53cda18c2baa0c0354bb5f9a3ecbe5ed12ab4d8e11ba873c2f11161202b945',
  assets: Object.freeze([]),
});
