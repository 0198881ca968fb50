import { failureText } from '#core/shared/text/failure-text.ts';
import type { RootsIntent, RootsSnapshot } from './roots.ts';
import type { WorkspaceController } from './workspace-controller.ts';

export interface ProjectSwitchPorts {
  /** The person has decided which folders they want. */
  readonly foldersAsked: () => void;
  /** The folders can be written to only while the window has them: settles once no edit of their files runs. */
  readonly editsWritten: () => Promise<void>;
  /** Stores the session with these folders' project, and answers whose unsaved text it could not keep. */
  readonly flushSession: (folders: readonly string[]) => Promise<readonly string[]>;
  /** Tells whose unsaved text would be lost; true when the person leaves the project all the same. */
  readonly confirmNotKept: (names: readonly string[]) => Promise<boolean>;
  /** Puts the session of the project aside while the window moves to another, and brings it back when that fails. */
  readonly leaveSession: (
    primary: string | null,
    mayLeave: () => Promise<boolean>,
    move: () => Promise<void>,
  ) => Promise<boolean>;
  readonly suspendExtensions: () => Promise<void>;
  readonly reloadConfiguration: () => Promise<void>;
  /** Opens the tabs of the new project. */
  readonly adoptSession: (primary: string | null) => Promise<void>;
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
    const { confirmNotKept, editsWritten, flushSession, leaveSession, scheduleSession } = this.#ports;
    const mayLeave = async (): Promise<boolean> => {
      await editsWritten();
      const notKept = await flushSession(this.#roots.current.folders);
      return notKept.length === 0 || confirmNotKept(notKept);
    };
    const { current, primaryChanged } = this.#roots.changeBy(intent);
    if (primaryChanged) {
      const hasMoved = await leaveSession(current.primary, mayLeave, async () => {
        await this.#roots.apply(intent);
        await this.#adopt(current.primary);
      });
      if (!hasMoved) return false;
    } else {
      if (!(await mayLeave())) return false;
      await this.#roots.apply(intent);
    }
    scheduleSession();
    return true;
  }

  /** The folders have moved: a part that fails is told, and the others go on. */
  async #adopt(primary: string | null): Promise<void> {
    const { adoptSession, notify } = this.#ports;
    for (const step of [() => this.adoptConfiguration(), () => adoptSession(primary)]) {
      await step().catch((error: unknown) => notify(failureText(error), true));
    }
  }
}
