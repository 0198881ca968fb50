/** A refusal of the runtime's host. Its code says all that a plugin may know. */
export class ManagedOpencodeError extends Error {
  override readonly name = 'ManagedOpencodeError';
  readonly code: string;

  constructor(code: string, message: string = code) {
    super(message);
    this.code = code;
  }
}
