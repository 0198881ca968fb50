/** Why a text isn't read or an edit isn't made. The code is all that is said: no message may quote the text. */
export type ConfigCstRefusalCode =
  | 'syntax'
  /** Valid in its format, but more than these scanners read. */
  | 'unsupported-construct'
  | 'duplicate-key'
  | 'case-ambiguous-key'
  | 'too-large'
  | 'format-unsupported'
  | 'operation-unsupported'
  | 'owner-invalid'
  | 'path-invalid'
  | 'path-unaddressable'
  | 'not-owned'
  | 'value-unencodable';

export class ConfigCstRefusal extends Error {
  readonly code: ConfigCstRefusalCode;

  constructor(code: ConfigCstRefusalCode) {
    super(code);
    this.code = code;
  }
}

export function refuse(code: ConfigCstRefusalCode): never {
  throw new ConfigCstRefusal(code);
}
