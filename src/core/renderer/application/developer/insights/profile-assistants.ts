/*
 * Keeps track of the open profile views and asks a factory, once one is connected, for the
 * assistant's part of each. Views and factory may come in either order, since both `add` and
 * `connectAssistant` start the attaching. That work runs in the background and is checked again
 * when the factory has answered. The origin stored at the end lets others ask whether a piece of
 * evidence still belongs to a profile on show.
 */
import { type IdeRuntimeOrigin, sameIdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { ProfileDocument } from '#core/shared/developer/insights/profile-document.ts';
import { performanceOrigin } from '../../../model/assistants/performance-origin.ts';
import type { ProfileAssistantPresentation, ProfileView } from '../../../workbench/profiling/profile-view.ts';

export interface ProfileArtifact {
  readonly root: string;
  readonly generation: number;
  /** The SHA-256 of the profile's bytes, in hex. */
  readonly revision: string;
  /** Aborts when the profile's tab closes. */
  readonly signal: AbortSignal;
}

export type ProfileAssistantFactory = (
  view: ProfileView,
  profile: ProfileDocument,
  artifact: ProfileArtifact,
) => Promise<ProfileAssistantPresentation | null | undefined>;

interface Ports {
  /**
   * Says whether the window still shows this project in this generation.
   */
  readonly isCurrent: (root: string, generation: number) => boolean;
  readonly background: (label: string, work: () => Promise<unknown>) => void;
}

/** Joins the performance assistant to the open profiles. What it was told of one holds only while that one is shown. */
export class ProfileAssistants {
  readonly #ports: Ports;
  readonly #artifacts = new Map<ProfileView, ProfileArtifact>();
  readonly #origins = new Map<ProfileView, IdeRuntimeOrigin>();
  #factory: ProfileAssistantFactory | null = null;

  constructor(ports: Ports) {
    this.#ports = ports;
  }

  /** Also for the views that are open already. */
  connectAssistant(factory: ProfileAssistantFactory | null): void {
    this.#factory = factory;
    // Origins from the earlier factory must not outlast it; with null none come back.
    this.#origins.clear();
    for (const view of this.#artifacts.keys()) this.#attachInBackground(view);
  }

  add(view: ProfileView, artifact: ProfileArtifact): void {
    this.#artifacts.set(view, artifact);
    this.#attachInBackground(view);
  }

  remove(view: ProfileView): void {
    this.#artifacts.delete(view);
    this.#origins.delete(view);
  }

  currentAssistantOrigin(origin: IdeRuntimeOrigin): IdeRuntimeOrigin | null {
    // Views whose tab has closed or whose project was left are passed over even before `remove` is
    // called. The answer is the stored origin, not the one passed in.
    const found = this.#origins.entries().find(([view, own]) => this.#live(view) && sameIdeRuntimeOrigin(own, origin));
    return found?.[1] ?? null;
  }

  #live(view: ProfileView): ProfileArtifact | undefined {
    const artifact = this.#artifacts.get(view);
    const isLive = artifact && !artifact.signal.aborted && this.#ports.isCurrent(artifact.root, artifact.generation);
    return isLive ? artifact : undefined;
  }

  #attachInBackground(view: ProfileView): void {
    if (this.#factory) this.#ports.background('attach the performance assistant', () => this.#attachAssistant(view));
  }

  async #attachAssistant(view: ProfileView): Promise<void> {
    // Both are read before the await, so that the check after it has the factory to compare with.
    const [factory, artifact] = [this.#factory, this.#live(view)];
    const presentation = artifact && (await factory?.(view, view.profile, artifact));
    // During the wait another factory may have been connected or the view may have gone; a late
    // presentation must then reach neither the map nor the view.
    if (!presentation || factory !== this.#factory || !this.#live(view)) return;
    this.#origins.set(view, performanceOrigin(presentation.fact));
    view.connectAssistant(presentation);
  }
}
