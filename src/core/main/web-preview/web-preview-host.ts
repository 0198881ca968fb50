/*
 * Keeps the open previews in one map and checks id, state and owner before a page may use one.
 * Commands reach the surface directly or through #navigate, and the surface answers with events;
 * both change the same record, from which #publish sends snapshots. Two counters keep late results
 * out: one ties captures to a document, the other ties a load to the address entered last. Waiting
 * for the surface or for a person's answer is bounded in time and ends when the preview closes.
 */
import { randomUUID } from 'node:crypto';
import type { Page } from '#contracts/shared/shell/index.ts';
import {
  isWebPreviewCapture,
  isWebPreviewCommand,
  isWebPreviewLayout,
  isWebPreviewLoopback,
  WEB_PREVIEW_LIMITS as LIMITS,
  type WebPreviewCapture,
  type WebPreviewCommand,
  type WebPreviewContext,
  type WebPreviewLayout,
  type WebPreviewSnapshot,
  webPreviewUrl,
} from '#contracts/shared/web-preview.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import { screenshotContext, textContext, WebPreviewConsole } from './captures.ts';
import { webPreviewFailure } from './failures.ts';
import type { SurfaceEvents, WebPreviewSurface } from './surface.ts';

const MAX_TITLE_UNITS = 256;

export interface WebPreviewPorts {
  readonly clock: Clock;
  createSurface(owner: Page, scope: DefaultResourceScope, events: SurfaceEvents): WebPreviewSurface;
  /**
   * The signal aborts when the preview closes and also once the answer is no longer awaited.
   */
  confirmOrigin(
    owner: Page,
    origin: string,
    href: string,
    signal: AbortSignal,
  ): Promise<'allow' | 'external' | 'cancel'>;
  openExternal(href: string): Promise<void>;
  changed(owner: Page, snapshot: WebPreviewSnapshot): void;
}

interface Preview {
  readonly id: string;
  readonly owner: Page;
  readonly scope: DefaultResourceScope;
  readonly surface: WebPreviewSurface;
  readonly console: WebPreviewConsole;
  /** Captures that a person may still stage, oldest first. */
  readonly drafts: Map<string, { readonly context: WebPreviewContext; readonly navigation: number }>;
  /** Those that the person allowed for this tab. */
  readonly origins: Set<string>;
  /** Rises with every navigation, whoever begins it; captures of an earlier one are stale. */
  navigation: number;
  /** Rises with every address that the person enters. */
  request: number;
  /**
   * A count and not a flag: a second address can be entered while the first question is open, and
   * the page has to stay hidden until both are over.
   */
  questions: number;
  status: WebPreviewSnapshot['status'];
  layout?: WebPreviewLayout;
  /** A stopped navigation, and the page that stayed. */
  blocked?: { readonly url: string; readonly at: string } | undefined;
  login: WebPreviewSnapshot['login'];
  /** Where the person gives no login, until they load a page themselves: it may ask as often as it likes. */
  readonly declined: Set<string>;
}

/** The web previews of all windows. Only the page that opened one may use it. */
export class WebPreviewHost {
  readonly #ports: WebPreviewPorts;
  readonly #previews = new Map<string, Preview>();

  constructor(ports: WebPreviewPorts) {
    this.#ports = ports;
  }

  /** Only begins the first load: how that ends comes with the snapshots. */
  open(owner: Page, address: string): WebPreviewSnapshot {
    const url = admit(address);
    if (owner.destroyed) throw webPreviewFailure('web_preview_closed');
    // A preview that is still closing counts too, since it leaves the map only after its scope is
    // disposed.
    if (this.#ownedBy(owner).length >= LIMITS.previewsPerWindow) throw webPreviewFailure('web_preview_count_budget');
    const id = randomUUID();
    const scope = new DefaultResourceScope(`main:web-preview:${id}`);
    let surface: WebPreviewSurface;
    try {
      // The events need the preview and the preview needs the surface, so they look it up when
      // they fire. An event during createSurface itself would reach the constant before it is set
      // and throw.
      surface = this.#ports.createSurface(
        owner,
        scope,
        this.#eventsOf(() => preview),
      );
    } catch (error) {
      // The scope may already own parts of a surface that failed halfway. This method is
      // synchronous, so the cleanup isn't awaited.
      void scope.dispose();
      throw error;
    }
    const preview: Preview = {
      id,
      owner,
      scope,
      surface,
      console: new WebPreviewConsole(),
      drafts: new Map(),
      origins: new Set(),
      navigation: 0,
      request: 0,
      questions: 0,
      status: 'ready',
      login: undefined,
      declined: new Set(),
    };
    this.#previews.set(id, preview);
    // Runs synchronously up to its first wait, so for a loopback address the returned snapshot
    // already says 'loading'. A failure here has no caller to reach and shows as a new snapshot
    // instead.
    this.#navigate(preview, url.href).catch(() => this.#publish(preview));
    return { ...snapshotOf(preview), url: url.href };
  }

  async command(owner: Page, id: string, command: WebPreviewCommand): Promise<WebPreviewSnapshot> {
    if (!isWebPreviewCommand(command)) throw webPreviewFailure('web_preview_command_invalid');
    const preview = this.#current(owner, id);
    const { login, declined } = preview;
    // Any command takes the login question away. An answer for another origin than the one asked
    // about puts it back, so a late reply for one site never signs in at the next.
    preview.login = undefined;
    if (command.type === 'sign-in' || command.type === 'decline-login') {
      if (command.origin !== login?.origin) preview.login = login;
      else if (command.type === 'sign-in') preview.surface.signIn(command.origin, command);
      else declined.add(command.origin);
      return snapshotOf(preview);
    }
    // Stands behind the login branch, or declining one origin would forget those declined before.
    declined.clear();
    if (command.type === 'navigate') await this.#navigate(preview, command.url);
    else {
      preview.blocked = undefined;
      if (command.type === 'reload') preview.surface.reload();
      else await this.#bounded(preview, preview.surface.history(command.type));
    }
    // The preview can have been closed while the command waited, so it is looked up again.
    return snapshotOf(this.#current(owner, id));
  }

  layout(owner: Page, id: string, layout: WebPreviewLayout): void {
    if (!isWebPreviewLayout(layout)) throw webPreviewFailure('web_preview_layout_invalid');
    const preview = this.#current(owner, id);
    // Kept because the page is placed again, without a new call from its owner, when a question
    // opens or ends.
    preview.layout = { ...layout };
    place(preview);
  }

  async capture(owner: Page, id: string, request: WebPreviewCapture): Promise<WebPreviewContext> {
    if (!isWebPreviewCapture(request)) throw webPreviewFailure('web_preview_capture_invalid');
    const preview = this.#current(owner, id);
    // The number is read before the wait and compared after it. If a capture begins at navigation
    // 3 and the page moves on to 4 meanwhile, the result is dropped as stale.
    const { navigation, drafts } = preview;
    const context = await this.#take(preview, request);
    if (this.#current(owner, id).navigation !== navigation) throw webPreviewFailure('web_preview_context_stale');
    // A map keeps the order of insertion, so its first key is the oldest draft.
    if (drafts.size >= LIMITS.contextDrafts) drafts.delete(drafts.keys().next().value!);
    drafts.set(context.id, { context, navigation });
    return context;
  }

  captured(owner: Page, previewId: string, contextId: string): WebPreviewContext {
    const { drafts, navigation } = this.#current(owner, previewId);
    const draft = drafts.get(contextId);
    // An unknown or displaced draft gives undefined here, which equals no number, so it fails as
    // stale too.
    if (draft?.navigation !== navigation) throw webPreviewFailure('web_preview_context_stale');
    return draft.context;
  }

  /**
   * An unknown id is no error, so closing again does no harm. The 'closed' snapshot has to go out
   * before the scope is disposed, because #publish is silent once the signal is aborted. The entry
   * goes even if the cleanup fails.
   */
  async close(owner: Page, id: string): Promise<void> {
    const preview = this.#previews.get(id);
    if (!preview) return;
    if (preview.owner !== owner) throw webPreviewFailure('web_preview_owner_mismatch');
    if (preview.status !== 'closed') {
      preview.status = 'closed';
      this.#publish(preview);
    }
    await preview.scope.dispose().finally(() => this.#previews.delete(id));
  }

  /** The window's page has closed, crashed or reloaded. */
  release(owner: Page): Promise<void> {
    return this.#closeAll(this.#ownedBy(owner));
  }

  dispose(): Promise<void> {
    return this.#closeAll([...this.#previews.values()]);
  }

  /**
   * Closes each preview in the name of its own owner, so the check in close passes for dispose as
   * well. Both callers hand over a copied list, since closing removes entries from the map.
   */
  async #closeAll(previews: readonly Preview[]): Promise<void> {
    await settleAll(
      'web_preview_cleanup_failed',
      previews.map(({ owner, id }) => this.close(owner, id)),
    );
  }

  #ownedBy(owner: Page): Preview[] {
    return [...this.#previews.values()].filter((preview) => preview.owner === owner);
  }

  #current(owner: Page, id: string): Preview {
    const preview = this.#previews.get(id);
    // A missing preview and a closed one give the same failure, and that comes before the question
    // of ownership.
    if (!preview || preview.status === 'closed' || preview.owner.destroyed)
      throw webPreviewFailure('web_preview_closed');
    if (preview.owner !== owner) throw webPreviewFailure('web_preview_owner_mismatch');
    return preview;
  }

  #publish(preview: Preview): void {
    if (!preview.owner.destroyed && !preview.scope.signal.aborted)
      this.#ports.changed(preview.owner, snapshotOf(preview));
  }

  #eventsOf(previewNow: () => Preview): SurfaceEvents {
    const update = (change: (preview: Preview) => void): void => {
      const preview = previewNow();
      // Without this a late event could set the status of a closed preview back to 'ready'.
      if (preview.status === 'closed') return;
      change(preview);
      this.#publish(preview);
    };
    const block = (url: string): void =>
      update((preview) => {
        preview.blocked = { url: url.slice(0, LIMITS.urlBytes), at: preview.surface.state().url };
      });
    return {
      mayNavigate(address, isTop) {
        const url = webPreviewUrl(address);
        // An address that can't be read is refused like one that isn't admitted. Refusals inside
        // frames stay unreported, as the notice is about the page as a whole.
        const isAllowed = url !== null && isAdmitted(previewNow(), url);
        if (!isAllowed && isTop) block(address);
        return isAllowed;
      },
      popup: block,
      loginWanted: (origin, isRefused) => {
        const { login, declined } = previewNow();
        // What the person is typing belongs to the origin that they see.
        if (!login && !declined.has(origin)) update((preview) => (preview.login = { origin, isRefused }));
      },
      status: (status) =>
        update((preview) => {
          preview.status = status;
          if (status !== 'loading') return;
          // A load that the person began has raised the number in #navigate already. Rising twice
          // is harmless, because captures only compare for equality.
          preview.navigation += 1;
          preview.console.clear();
        }),
      changed: () =>
        update((preview) => {
          // The notice holds while the page stays where it was stopped, and goes as soon as the
          // address differs.
          if (preview.blocked?.at !== preview.surface.state().url) preview.blocked = undefined;
        }),
      // Nothing is published, since snapshots carry no console text.
      console: (message) => previewNow().console.append(message),
      destroyed: () => void this.close(previewNow().owner, previewNow().id).catch(() => {}),
    };
  }

  async #take(preview: Preview, request: WebPreviewCapture): Promise<WebPreviewContext> {
    const { id, surface } = preview;
    if (request.kind === 'element') {
      // No count is passed, so textContext redacts the description. The console's text below
      // brings its count along and is left as it is.
      return textContext(id, 'element', await this.#bounded(preview, surface.element(request.x, request.y)));
    }
    if (request.kind === 'screenshot') return screenshotContext(id, await this.#bounded(preview, surface.screenshot()));
    const { text, redactions } = preview.console.snapshot();
    return textContext(id, 'console', text, redactions);
  }

  /** The view's own events tell how a load ends; only one that never does is ended here. */
  async #navigate(preview: Preview, address: string): Promise<void> {
    const url = admit(address);
    // Tells whether this is still the latest address. If request 2 waits for an answer and request
    // 3 is entered, an 'allow' for the first adds its origin but loads nothing.
    const request = ++preview.request;
    // Rises before the question is put, so older captures turn stale even if the person then
    // refuses.
    preview.navigation += 1;
    if (!isAdmitted(preview, url) && !(await this.#authorize(preview, url))) return this.#publish(preview);
    if (preview.request !== request) return;
    preview.status = 'loading';
    preview.blocked = undefined;
    this.#publish(preview);
    const ended = (status: 'ready' | 'failed'): void => {
      // An event may have settled the status first, or a newer request may own it now; in both
      // cases this outcome must not overwrite it.
      if (preview.request !== request || preview.status !== 'loading') return;
      preview.status = status;
      this.#publish(preview);
    };
    try {
      await this.#bounded(preview, preview.surface.load(url.href));
    } catch (error) {
      ended('failed');
      throw error;
    }
    ended('ready');
  }

  /** The page is out of sight while a person is asked: it could draw a question of its own. */
  async #authorize(preview: Preview, { origin, href }: URL): Promise<boolean> {
    const { owner, id, scope } = preview;
    const question = new AbortController();
    // The count has to rise before the page is placed, since that is what hides it.
    preview.questions += 1;
    place(preview);
    const asking = this.#ports.confirmOrigin(owner, origin, href, AbortSignal.any([scope.signal, question.signal]));
    // However the wait ends, the question is withdrawn and the page may show again. After closing
    // it isn't placed any more, because the scope has given up the view.
    const answer = await this.#bounded(preview, asking).finally(() => {
      question.abort();
      preview.questions -= 1;
      if (!scope.signal.aborted) place(preview);
    });
    // An answer can arrive just as the preview closes, so this comes before anything is opened or
    // allowed.
    this.#current(owner, id);
    if (answer === 'external') await this.#ports.openExternal(href);
    // After 'external' the preview stays on its page, as it does after 'cancel'.
    if (answer !== 'allow') return false;
    preview.origins.add(origin);
    preview.blocked = undefined;
    return true;
  }

  /** The operation itself goes on after a time-out; its outcome is ignored. */
  async #bounded<Outcome>({ scope: { signal } }: Preview, operation: Promise<Outcome>): Promise<Outcome> {
    // This promise can only reject, so a value can come from the operation alone.
    const { promise: ended, reject } = Promise.withResolvers<never>();
    const closed = (): void => reject(webPreviewFailure('web_preview_closed'));
    const cancel = this.#ports.clock.after(LIMITS.operationMs, () =>
      reject(webPreviewFailure('web_preview_operation_timeout')),
    );
    signal.addEventListener('abort', closed);
    // A signal that is already aborted fires no event for a new listener, so that case is handled
    // by hand.
    if (signal.aborted) closed();
    try {
      return await Promise.race([ended, operation]);
    } finally {
      // The signal lives as long as the preview; without this each operation would leave a
      // listener on it and a timer running.
      cancel();
      signal.removeEventListener('abort', closed);
    }
  }
}

function admit(address: string): URL {
  const url = webPreviewUrl(address);
  if (!url) throw webPreviewFailure('web_preview_url_invalid');
  return url;
}

function isAdmitted({ origins }: Preview, url: URL): boolean {
  // Loopback addresses need no permission; others need their exact origin, so another port has to
  // be asked for again.
  return isWebPreviewLoopback(url) || origins.has(url.origin);
}

function place({ surface, layout, questions }: Preview): void {
  // Before the first layout there is nowhere to place the page. A visible layout with one open
  // question gives visible: false.
  if (layout) surface.layout({ ...layout, visible: layout.visible && questions === 0 });
}

/**
 * Login and blocked address appear only when set. The address where the page stood when it was
 * blocked stays internal.
 */
function snapshotOf({ id, surface, status, blocked, login }: Preview): WebPreviewSnapshot {
  const { url, title, canGoBack, canGoForward } = surface.state();
  const page = { id, url, title: title.slice(0, MAX_TITLE_UNITS), canGoBack, canGoForward, status };
  const shown = login ? { ...page, login } : page;
  return blocked ? { ...shown, blockedUrl: blocked.url } : shown;
}
