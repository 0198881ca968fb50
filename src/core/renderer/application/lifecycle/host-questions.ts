/** A question of the host that the window draws. Message boxes that pages must not answer don't come this way. */
export interface HostQuestion {
  readonly id: string;
  readonly title: string;
  readonly hint?: string;
  readonly detail?: string;
  readonly options: readonly {
    readonly id: string;
    readonly label: string;
    readonly danger?: boolean;
    readonly primary?: boolean;
  }[];
  /** What a dismissal answers. */
  readonly dismissId: string;
  readonly dismissLabel: string;
}

export interface HostQuestionPorts {
  readonly onQuestion: (listener: (question: HostQuestion) => void) => () => void;
  readonly answer: (id: string, optionId: string) => void;
  readonly showChoice: (question: HostQuestion) => Promise<string>;
}

/** Shows the host's questions. Each gets exactly one answer, even when its dialog can't be shown. */
export function installHostQuestions(ports: HostQuestionPorts): () => void {
  const ask = async (question: HostQuestion): Promise<void> => {
    let answer = question.dismissId;
    try {
      answer = await ports.showChoice(question);
    } catch (error) {
      console.error('[app] a question of the host could not be shown:', error);
    }
    ports.answer(question.id, answer);
  };
  return ports.onQuestion((question) => void ask(question));
}
