import { failureText } from '#core/shared/text/failure-text.ts';
import type { RootsIntent, RootsSnapshot } from './roots.ts';
import type { RootsChange, WorkspaceController } from './workspace-controller.ts';

export interface ProjectSwitchPorts {
  /** The person has decided which folders they want. */
  readonly foldersAsked: () => void;
  /** The folders can be written to only while the window has them: settles once no edit of their files runs. */
  readonly editsWritten: () => Promise<void>;
  /** Stores the session with these folders' project, and answers whose unsaved text it could not keep. */
  readonly flushSession: (folders: readonly string[]) => Promise<readonly string[]>;
  /** Tells whose unsaved text would be lost; true when the person leaves the project all the same. */
  readonly confirmNotKept: (names: readonly string[]) => Promise<boolean>;
  /** Until the move is over, open tabs are stored with the folders that the window leaves. Answers whether it may. */
  readonly whileLeaving: (
    outgoing: readonly string[],
    mayLeave: () => Promise<boolean>,
    move: () => Promise<void>,
  ) => Promise<boolean>;
  readonly suspendExtensions: () => Promise<void>;
  readonly reloadConfiguration: () => Promise<void>;
  /** Puts the tabs of the new project in place of those of the old one. */
  readonly adoptSession: (primary: string | null, outgoing: readonly string[]) => Promise<void>;
  readonly scheduleSession: () => void;
  readonly notify: (message: string, isError?: boolean) => void;
}

/** Leads the window from one project to another. Nothing of the old one is given up before it is stored. */
export class ProjectSwitch {
  readonly #roots: WorkspaceController;
  readonly #ports: ProjectSwitchPorts;
  #last: Promise<unknown> = Promise.resolve();

  constructor(roots: WorkspaceController, ports: ProjectSwitchPorts) {
    this.#roots = roots;
    this.#ports = ports;
  }

  /** Runs after earlier switches. Answers whether the folders changed; deciding for nothing changes nothing. */
  transition(decide: (current: RootsSnapshot) => Promise<RootsIntent | null> | RootsIntent | null): Promise<boolean> {
    const transition = this.#last.then(async () => {
      const intent = await decide(this.#roots.current);
      this.#ports.foldersAsked();
      return intent !== null && this.#run(intent);
    });
    this.#last = transition.catch(() => undefined);
    return transition;
  }

  /** Takes over the settings and plugins of the project that the window shows now. */
  async adoptConfiguration(): Promise<void> {
    await this.#ports.suspendExtensions();
    await this.#ports.reloadConfiguration();
  }

  async #run(intent: RootsIntent): Promise<boolean> {
    const { confirmNotKept, editsWritten, flushSession, scheduleSession, whileLeaving } = this.#ports;
    const outgoing = this.#roots.current.folders;
    const mayLeave = async (): Promise<boolean> => {
      await editsWritten();
      const notKept = await flushSession(outgoing);
      return notKept.length === 0 || confirmNotKept(notKept);
    };
    const hasMoved = await whileLeaving(outgoing, mayLeave, async () => {
      const change = await this.#roots.apply(intent);
      if (change.primaryChanged) await this.#adopt(change);
    });
    if (hasMoved) scheduleSession();
    return hasMoved;
  }

  /** The folders have moved: a part that fails is told, and the others go on. */
  async #adopt({ previous, current }: RootsChange): Promise<void> {
    const { adoptSession, notify } = this.#ports;
    for (const step of [() => this.adoptConfiguration(), () => adoptSession(current.primary, previous.folders)]) {
      await step().catch((error: unknown) => notify(failureText(error), true));
    }
  }
}
