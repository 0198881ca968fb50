/** What the build knew of itself. */
export interface BuildFacts {
  /** The source revision, or "dev" when the sources were not those of a commit. */
  readonly commit: string;
  /** Made to be handed out. */
  readonly packaged: boolean;
  /** The key for usage events, or empty. */
  readonly analyticsKey: string;
}

/** Put in by `bin/build.mjs`. */
declare const VORN_BUILD: BuildFacts | undefined;

export const BUILD_FACTS: BuildFacts =
  typeof VORN_BUILD === 'undefined' ? { commit: 'dev', packaged: false, analyticsKey: '' } : VORN_BUILD;

/** What a plugin's "engines" is held against. */
export const PRODUCT_VERSION = '0.1.0';
