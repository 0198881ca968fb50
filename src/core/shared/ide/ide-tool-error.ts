/** The failure of an IDE tool that its agent is told, with code and message. */
export class IdeToolError extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.name = 'IdeToolError';
    this.code = code;
  }
}
