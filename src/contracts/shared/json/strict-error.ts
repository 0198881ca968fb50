export type StrictJsonCode =
  | 'json_bytes_exceeded'
  | 'json_bom'
  | 'json_encoding'
  | 'json_syntax'
  | 'json_duplicate_key'
  | 'json_depth_exceeded'
  | 'json_tokens_exceeded'
  | 'json_values_exceeded';

/** A refusal of the strict reader, with the character that it is about. */
export class StrictJsonError extends Error {
  readonly code: StrictJsonCode;
  readonly offset: number;

  constructor(code: StrictJsonCode, offset: number, detail?: string) {
    super(`${code} at offset ${offset}${detail === undefined ? '' : `: ${detail}`}`);
    this.name = 'StrictJsonError';
    this.code = code;
    this.offset = offset;
  }
}
