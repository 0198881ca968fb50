import { t } from '#contracts/shared/i18n/translation.ts';
import type { Rect, ShellWindow, ViewLogin, ViewPicture, ViewState } from '#contracts/shared/shell/index.ts';
import { WEB_PREVIEW_LIMITS, type WebPreviewLayout } from '#contracts/shared/web-preview.ts';
import { type Clock, delay } from '#core/shared/lifecycle/clock.ts';
import type { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { assertScreenshotSize, elementContextScript } from './captures.ts';
import { webPreviewFailure } from './failures.ts';

/** The page can't change what the element's script calls there. */
const CAPTURE_WORLD = 'web-preview-capture';
const FRAME_POLL_MS = 50;

/** The embedded page of one preview. */
export interface WebPreviewSurface {
  load(href: string): Promise<void>;
  reload(): void;
  history(type: 'back' | 'forward'): Promise<void>;
  screenshot(): Promise<ViewPicture>;
  element(x: number, y: number): Promise<string>;
  layout(rect: WebPreviewLayout): void;
  /** Also loads the page anew. */
  signIn(origin: string, login: ViewLogin): void;
  state(): ViewState;
}

export interface SurfaceEvents {
  /** About every document, those of redirects and of frames inside the page too. */
  mayNavigate(url: string, isTop: boolean): boolean;
  popup(url: string): void;
  loginWanted(origin: string, isRefused: boolean): void;
  /** Of every load, whoever began it. */
  status(status: 'loading' | 'ready' | 'failed'): void;
  changed(): void;
  console(message: string): void;
  /** The view went with its window's document. */
  destroyed(): void;
}

/** The scope owns the view. */
export function createWebPreviewSurface(
  window: Pick<ShellWindow, 'createView' | 'contentSize'>,
  scope: DefaultResourceScope,
  events: SurfaceEvents,
  clock: Clock,
  chooseFile: () => Promise<string | null>,
): WebPreviewSurface {
  const view = window.createView({
    label: t('webPreview.title'),
    sandbox: ['allow-forms'],
    mayNavigate: (url, isTop) => events.mayNavigate(url, isTop),
    popup: (url) => events.popup(url),
    chooseFile,
    loginWanted: (origin, isRefused) => events.loginWanted(origin, isRefused),
  });
  scope.own(() => view.close());
  scope.own(view.on('loading', () => events.status('loading')));
  scope.own(view.on('loaded', () => events.status('ready')));
  scope.own(view.on('failed', () => events.status('failed')));
  scope.own(view.on('changed', () => events.changed()));
  scope.own(view.on('destroyed', () => events.destroyed()));
  scope.own(view.onConsole((level, text) => events.console(`[${level}] ${text}`)));
  let bounds: Rect = { x: 0, y: 0, width: 0, height: 0 };

  function assertCaptureCurrent(): void {
    if (scope.signal.aborted) throw webPreviewFailure('web_preview_closed');
  }

  /** A view that has only just come into sight has no picture yet. */
  async function captureFirstFrame(): Promise<ViewPicture> {
    const deadline = clock.monotonic() + WEB_PREVIEW_LIMITS.operationMs;
    for (let left: number; (left = deadline - clock.monotonic()) > 0;) {
      assertCaptureCurrent();
      if (bounds.width * bounds.height > 0) assertScreenshotSize(bounds);
      const picture = await view.capture().finally(assertCaptureCurrent);
      if (picture) return picture;
      await delay(clock, Math.min(FRAME_POLL_MS, left), scope.signal).catch(assertCaptureCurrent);
    }
    throw webPreviewFailure('web_preview_operation_timeout');
  }

  return {
    load: (href) => view.load(href),
    reload: () => view.reload(),
    history: (type) => view.history(type === 'back' ? -1 : 1),
    signIn: (origin, login) => view.signIn(origin, login),
    state: () => view.state(),
    screenshot: captureFirstFrame,
    async element(x, y) {
      const description = await view.run(elementContextScript(x, y), CAPTURE_WORLD);
      return typeof description === 'string' ? description : '';
    },
    layout(rect) {
      // The page of a tab that is out of sight keeps its size, and with it its place of reading.
      if (rect.width === 0 || rect.height === 0) return view.setBounds(bounds, false);
      const content = window.contentSize();
      const [x, y] = [Math.min(rect.x, content.width), Math.min(rect.y, content.height)];
      bounds = {
        x,
        y,
        width: Math.min(rect.width, content.width - x),
        height: Math.min(rect.height, content.height - y),
      };
      view.setBounds(bounds, rect.visible);
    },
  };
}
