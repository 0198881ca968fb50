import type { HostQuestion } from '#contracts/shared/channels/workspace.ts';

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
