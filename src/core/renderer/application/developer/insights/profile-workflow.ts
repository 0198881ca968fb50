/*
 * Turns a profile, read from a path, taken from the host's last run or given as bytes, into a tab
 * with a ProfileView. The open methods meet in #begin, which adds the tab and records an Opening
 * under the path's key, and in #fill, which reads, parses and digests the bytes and then puts the
 * view into the pane. An Opening keeps the root and generation it was asked under, and #fill
 * compares these with the window's present ones before it shows a result. Closing the tab aborts
 * its signal and runs #release, which undoes what #fill registered.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { PROFILE_VIEW_LIMITS } from '#core/shared/developer/insights/limits.ts';
import type { HeapProfile, ProfileFrame } from '#core/shared/developer/insights/profile-document.ts';
import { profileFormat } from '#core/shared/developer/insights/profile-format.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { element } from '../../../ui/kit/element.ts';
import type { parseProfileInWorker } from '../../../workbench/profiling/parse-client.ts';
import { ProfileView } from '../../../workbench/profiling/profile-view.ts';
import type { OpenFileOptions } from '../../documents/editor-tabs.ts';
import { type HotLinePorts, HotLines, relativeSourcePath, sourcePath } from './hot-lines.ts';
import { ProfileAssistants } from './profile-assistants.ts';

export interface ProfileWorkflowPorts extends HotLinePorts {
  readonly host: Pick<
    HostApi,
    'devProfileRead' | 'devProfileRealRoot' | 'statFile' | 'readFileBytes' | 'chooseFile' | 'platform'
  >;
  readonly tabs: {
    /** `onClosed` runs once, however the tab ends. */
    add(title: string, pane: HTMLElement, options: OpenFileOptions, onClosed: () => void): string;
    activate(tabId: string, takesFocus: boolean): boolean;
    close(tabId: string): void;
    openFilePath(path: string, line: number): Promise<unknown>;
  };
  readonly parse: typeof parseProfileInWorker;
  readonly background: (label: string, work: () => Promise<unknown>) => void;
  /** Empty without a project. */
  readonly root: () => string;
  /**
   * Compared for equality along with the root, so work begun under another number is stale even
   * where the root is the same.
   */
  readonly generation: () => number;
  readonly notify: (text: string, isError: boolean) => void;
}

/** A profile's tab, from the moment that the profile is asked for. */
interface Opening {
  readonly path: string;
  readonly root: string;
  readonly generation: number;
  readonly tabId: string;
  readonly pane: HTMLElement;
  /** Aborts when the tab closes. */
  readonly signal: AbortSignal;
  /** The root without links, once the profile is read. */
  realRoot?: string | undefined;
  view?: ProfileView;
  /**
   * Keeps the tab open with its message, and makes the next openPath for this path start afresh
   * instead of going back to it.
   */
  hasFailed?: boolean;
}

/**
 * Matches .ts, .tsx and .jsx in either case. After a run with a loader, lines in such files are
 * neither marked nor jumped to, while those in a .js file still are.
 */
const COMPILED_BY_LOADER = /\.(?:tsx?|jsx)$/i;

async function digestOf(bytes: Uint8Array): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>));
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** The window's open profiles: reads them, has them parsed off its thread, shows them, and marks their hot lines. */
export class AppProfileWorkflow {
  readonly hotLines: HotLines;
  readonly assistants: ProfileAssistants;
  readonly #ports: ProfileWorkflowPorts;
  /** By the key of the profile's path. */
  readonly #opened = new Map<string, Opening>();
  /** Profiles that were recorded through a TypeScript loader, which moves the code to other lines. */
  readonly #withLoader = new Set<string>();
  readonly #ended = new AbortController();

  constructor(ports: ProfileWorkflowPorts) {
    this.#ports = ports;
    this.hotLines = new HotLines(ports);
    this.assistants = new ProfileAssistants({
      isCurrent: (root, generation) => this.#isCurrent({ root, generation }),
      background: ports.background,
    });
  }

  /** Shows a profile file: in the tab that has it already, else in a new one. Answers the tab at once. */
  openPath(path: string, options: OpenFileOptions = {}): string {
    const { tabs, sourceKey } = this.#ports;
    const known = this.#opened.get(sourceKey(path));
    // A tab is reused when its load has not failed and its project is still the current one. With
    // activate false its id is answered without bringing it forward; if activate answers false, a
    // new tab takes its place.
    if (known && !known.hasFailed && this.#isCurrent(known)) {
      if (options.activate === false || tabs.activate(known.tabId, options.focus ?? true)) return known.tabId;
    }
    const opening = this.#begin(path, options);
    this.#ports.background('open profile', () => this.#fill(opening, () => this.#read(path)));
    return opening.tabId;
  }

  /** Shows what the workspace's last run recorded, in the place of an earlier run's profile. */
  async openCurrent(root: string, withLoader = false): Promise<void> {
    const { host, generation, notify, sourceKey } = this.#ports;
    const asked = { root, generation: generation() };
    const answer = await host.devProfileRead({ workspaceRoot: root });
    if (!this.#isCurrent(asked)) return;
    if (!answer.ok) return notify(answer.reason, true);
    if (!profileFormat(answer.path)) return notify(t('profiles.nativeArtifact', { path: answer.path }), false);
    const path = `${root.replace(/[/\\]$/, '')}/${answer.path}`;
    // Set before #fill, whose #viewPorts reads it. A later run without a loader at the same path
    // has to clear the mark, or its true lines would stay unused.
    this.#withLoader[withLoader ? 'add' : 'delete'](sourceKey(path));
    await this.#fill(this.#begin(path, {}), async () => answer.bytes);
  }

  /** Shows a profile whose file may be gone already. */
  openBytes(path: string, bytes: Uint8Array, title: string): Promise<void> {
    return this.#fill(this.#begin(path, {}, title), async () => bytes);
  }

  refreshLabels(): void {
    for (const { view } of this.#opened.values()) view?.refreshLabels();
  }

  /** The window has another project: its files are not those that a profile measured. */
  projectChanged(): void {
    for (const { view } of this.#opened.values()) if (view) this.hotLines.release(view.profile);
  }

  dispose(): void {
    // Aborting comes first: it makes #isCurrent false, so a #fill that is still waiting neither
    // builds a view nor closes a tab afterwards. #release deletes from the map during the loop,
    // which Map iteration allows.
    this.#ended.abort();
    for (const opening of this.#opened.values()) this.#release(opening);
    this.hotLines.dispose();
    this.assistants.connectAssistant(null);
  }

  #isCurrent({ root, generation }: Pick<Opening, 'root' | 'generation'>): boolean {
    return !this.#ended.signal.aborted && root === this.#ports.root() && generation === this.#ports.generation();
  }

  #begin(path: string, options: OpenFileOptions, title = baseName(path)): Opening {
    const { tabs, sourceKey, root, generation } = this.#ports;
    const replaced = this.#opened.get(sourceKey(path));
    const closed = new AbortController();
    const pane = element(
      'div',
      { class: 'pane core-view', tabindex: -1 },
      element('p', { class: 'profile-message', role: 'status' }, t('profiles.loading')),
    );
    // The callback reads opening, which is declared further down, so add must not call it before
    // returning: that would throw a ReferenceError.
    const tabId = tabs.add(title, pane, options, () => {
      closed.abort();
      this.#release(opening);
    });
    const signal = AbortSignal.any([closed.signal, this.#ended.signal]);
    const opening: Opening = { path, root: root(), generation: generation(), tabId, pane, signal };
    // The new entry goes in before the old tab is closed. That close runs #release for the old
    // opening, which finds another entry under the key and leaves it alone.
    this.#opened.set(sourceKey(path), opening);
    if (replaced) tabs.close(replaced.tabId);
    return opening;
  }

  #release(opening: Opening): void {
    const key = this.#ports.sourceKey(opening.path);
    if (this.#opened.get(key) === opening) this.#opened.delete(key);
    if (!opening.view) return;
    opening.view.dispose();
    this.assistants.remove(opening.view);
    this.hotLines.release(opening.view.profile);
  }

  async #read(path: string): Promise<Uint8Array> {
    const { host } = this.#ports;
    const status = await host.statFile(path);
    // The size is checked before the bytes are loaded, so an oversized file is refused unread; one
    // of exactly the limit passes. Bytes from openCurrent and openBytes do not come through here.
    if (!status || status.directory || status.size > PROFILE_VIEW_LIMITS.bytes) {
      throw new Error(t('profiles.tooLarge', { limit: PROFILE_VIEW_LIMITS.bytes }));
    }
    return host.readFileBytes(path);
  }

  async #fill(opening: Opening, read: () => Promise<Uint8Array>): Promise<void> {
    const { path, root, generation, pane, signal } = opening;
    const { host, parse, tabs, notify } = this.#ports;
    const isWanted = (): boolean => !signal.aborted && this.#isCurrent(opening);
    try {
      const [bytes, realRoot] = await Promise.all([read(), root && host.devProfileRealRoot({ workspaceRoot: root })]);
      opening.realRoot = realRoot || undefined;
      // Asked again after each wait: a stale opening skips the parse, and one that became stale
      // during the parse drops the result.
      const parsed = isWanted() && (await Promise.all([parse(path, bytes, signal), digestOf(bytes)]));
      if (parsed && isWanted()) {
        opening.view = new ProfileView(parsed[0], this.#viewPorts(opening));
        pane.replaceChildren(opening.view.el);
        this.assistants.add(opening.view, { root, generation, revision: parsed[1], signal });
      }
    } catch (error) {
      if (isWanted()) {
        const message = (error instanceof Error && error.message) || t('profiles.failed');
        opening.hasFailed = true;
        pane.replaceChildren(element('p', { class: 'profile-message' }, t('profiles.failed'), element('br'), message));
        notify(message, true);
      }
    }
    // Neither view nor failure means that the project changed during a wait; without this the tab
    // would go on showing the loading message.
    if (!opening.view && !opening.hasFailed && !signal.aborted) tabs.close(opening.tabId);
  }

  #viewPorts(opening: Opening): ConstructorParameters<typeof ProfileView>[1] {
    const { background, sourceKey } = this.#ports;
    const withLoader = this.#withLoader.has(sourceKey(opening.path));
    const hasTrueLines = (file: string): boolean => !withLoader || !COMPILED_BY_LOADER.test(file);
    // Answers null for a file outside the project and for one whose recorded lines do not match
    // the source, such as src/a.ts after a run with a loader.
    const locate = (file: string): string | null => {
      const path = this.#sourcePath(opening, file);
      return path !== null && hasTrueLines(path) ? path : null;
    };
    return {
      annotate: (profile, cost) => this.hotLines.annotate(profile, cost, locate),
      background,
      compare: () => this.#chooseHeap(opening),
      sourceLabel: (file) => this.#relativeSource(opening, file) ?? file,
      openSource: (frame) => background('open source', () => this.#openSource(opening, frame, hasTrueLines)),
    };
  }

  /**
   * The root as given is tried first, then the one without links, because a profile may name files
   * by their resolved place. If /w/app is a link to /data/app, the file /data/app/a.js fits the
   * second.
   */
  #relativeSource({ root, realRoot = root }: Opening, file: string): string | null {
    const { platform } = this.#ports.host;
    return relativeSourcePath(root, file, platform) ?? relativeSourcePath(realRoot, file, platform);
  }

  #sourcePath(opening: Opening, file: string): string | null {
    // Built on opening.root even when realRoot was the one that matched. An opening of an earlier
    // project gets null, so its frames open nothing.
    const relative = this.#isCurrent(opening) ? this.#relativeSource(opening, file) : null;
    return relative && sourcePath(opening.root, relative, this.#ports.host.platform);
  }

  async #openSource(opening: Opening, frame: ProfileFrame, hasTrueLines: (path: string) => boolean): Promise<void> {
    const { tabs, notify } = this.#ports;
    const path = this.#sourcePath(opening, frame.file);
    if (path === null) return notify(t('profiles.sourceOutside'), true);
    // Lines start at 1, so 0 becomes 1, and 12.7 becomes 12. Where the loader moved the code, the
    // file opens at its top instead of at a wrong line.
    await tabs.openFilePath(path, hasTrueLines(path) ? Math.max(1, Math.trunc(frame.line)) : 1);
    if (this.#isCurrent(opening)) this.hotLines.scheduleRefresh(null);
  }

  async #chooseHeap({ signal }: Opening): Promise<HeapProfile | undefined> {
    const { host, parse, notify } = this.#ports;
    const path = await host.chooseFile();
    if (!path || signal.aborted) return undefined;
    try {
      // The format is tested on the name first, so a file of another format is refused unread;
      // kind is then tested on what was parsed.
      const profile = profileFormat(path)?.startsWith('heap') && (await parse(path, await this.#read(path), signal));
      if (profile && profile.kind === 'heap') return profile;
      notify(t('profiles.notHeap'), true);
    } catch (error) {
      if (!signal.aborted) notify((error instanceof Error && error.message) || t('profiles.failed'), true);
    }
    return undefined;
  }
}
