export * from './canonical.ts';
export * from './comments.ts';
export * from './kept-numbers.ts';
export * from './sha256.ts';
export * from './strict-error.ts';
export { parseStrictJson, project, textOf } from './strict.ts';
export type { StrictJsonLimits, StrictJsonToken } from './strict-tokens.ts';
export * from './utf8.ts';
