/** Ends a refactoring. The agent is told the code and the message, and the window which step it was. */
export class IdeRefactoringError extends Error {
  readonly code: string;
  /** Of the step of the plan, where one is concerned. */
  readonly id: string | undefined;

  constructor(code: string, message: string, id?: string) {
    super(message);
    this.name = 'IdeRefactoringError';
    this.code = code;
    this.id = id;
  }
}
