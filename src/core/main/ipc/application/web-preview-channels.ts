/*
 * Joins web previews in windows to their host, and turns reviewed captures into content for
 * plugins. registerWebPreviewIpc builds the host, gives it surfaces, questions and change events,
 * and routes the window's calls to it with the calling page as owner. The host it returns must
 * then be given to registerWebPreviewResourcesIpc, because a capture can only be sealed from the
 * host that holds it.
 */
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { webPreviewChannels } from '#contracts/shared/channels/web-preview.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { SealedWebPreviewContent } from '#contracts/shared/web-preview.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { PNG_DATA_URL_PREFIX } from '../../web-preview/captures.ts';
import { webPreviewFailure } from '../../web-preview/failures.ts';
import { validatePreviewPng } from '../../web-preview/preview-png.ts';
import { createWebPreviewSurface } from '../../web-preview/surface.ts';
import { WebPreviewHost } from '../../web-preview/web-preview-host.ts';
import type { WindowQuestions } from '../../filesystem/access/window-questions.ts';

const rows = webPreviewChannels.webPreview;

/**
 * What the previews need from the application. The functions that take an owner find the window by
 * its page, so that a preview stays tied to the window that opened it.
 */
export interface WebPreviewIpcPorts {
  readonly questions: Pick<WindowQuestions, 'ask'>;
  /** Runs work on behalf of a window. */
  run<Result>(owner: Page, work: () => Result): Result;
  windowFor(owner: Page): ShellWindow | null;
  openExternal(href: string): Promise<void>;
  /** Asks for a file; null when the person gives none. */
  chooseFile(window: ShellWindow): Promise<string | null>;
  /**
   * Left out, it counts as enabled.
   */
  enabled?(): boolean;
}

export function registerWebPreviewIpc(channels: ChannelRegistrar, ports: WebPreviewIpcPorts): WebPreviewHost {
  const previews = new WebPreviewHost({
    clock: systemClock,
    createSurface(owner, scope, events) {
      const window = ports.windowFor(owner);
      // The window may have gone by the time a surface is wanted, and a surface can not be made
      // without one.
      if (!window) throw webPreviewFailure('web_preview_closed');
      return createWebPreviewSurface(window, scope, events, systemClock, () => ports.chooseFile(window));
    },
    // Asks before a preview goes to an origin. The person sees only the origin, not the full
    // address.
    async confirmOrigin(owner, origin, _href, signal) {
      const question = {
        title: t('webPreview.title'),
        hint: t('webPreview.originHint'),
        detail: origin,
        options: [
          { id: 'cancel', label: t('webPreview.cancel'), primary: true },
          { id: 'external', label: t('webPreview.originExternal') },
          { id: 'allow', label: t('webPreview.originAllow') },
        ],
        dismissId: 'cancel',
      };
      // The question is put on behalf of the owner's window, and the signal can withdraw it.
      const answer = await ports.run(owner, () => ports.questions.ask(question, signal));
      // The owner may be destroyed while the question stands, so an "allow" that comes too late
      // counts as "cancel". So does a dismissed question or an unknown answer.
      return !owner.destroyed && (answer === 'allow' || answer === 'external') ? answer : 'cancel';
    },
    openExternal: (href) => ports.openExternal(href),
    changed: (owner, snapshot) => sendEvent(owner, rows.onChanged, snapshot),
  });
  channels.handle(rows.open, ({ page }, url) => {
    // Checked at each opening, not at registration, so a changed setting holds at once. Previews
    // that are already open can still be commanded and closed.
    if (ports.enabled?.() === false) throw new Error('web_preview_disabled');
    return previews.open(page, url);
  });
  channels.handle(rows.command, ({ page }, id, command) => previews.command(page, id, command));
  channels.handle(rows.layout, ({ page }, id, layout) => previews.layout(page, id, layout));
  channels.handle(rows.capture, ({ page }, id, capture) => previews.capture(page, id, capture));
  channels.handle(rows.close, ({ page }, id) => previews.close(page, id));
  return previews;
}

export interface WebPreviewResourcePorts {
  /** Throws unless the principal is a plugin of this window that may take context for an agent. */
  authorize(page: Page, principal: PluginPrincipal): unknown;
  /** Keeps the image as a resource of that plugin. */
  sealImage(
    page: Page,
    principal: PluginPrincipal,
    png: Uint8Array,
  ): Promise<NonNullable<SealedWebPreviewContent['resource']>>;
}

export function registerWebPreviewResourcesIpc(
  channels: ChannelRegistrar,
  previews: WebPreviewHost,
  ports: WebPreviewResourcePorts,
): void {
  channels.handle(rows.sealCapture, async ({ page }, principal, previewId, contextId) => {
    // Checks the right of the plugin and fetches the capture in one step, so that neither is used
    // without the other. It runs again after the wait below.
    const reviewed = () => {
      ports.authorize(page, principal);
      return previews.captured(page, previewId, contextId);
    };
    const { kind, title, bytes, redactions, text = '', imageDataUrl } = reviewed();
    // A capture without an image needs no resource: its text goes back directly, empty when there
    // is none.
    if (imageDataUrl === undefined) return { kind, title, bytes, redactions, text };
    // The prefix is cut off by its length, leaving the bare base64 text of the image.
    const png = Buffer.from(imageDataUrl.slice(PNG_DATA_URL_PREFIX.length), 'base64');
    await validatePreviewPng(png);
    // Validation took time, in which the plugin may have lost its right or the capture may have
    // gone. Either should stop the image from being kept.
    reviewed();
    return { kind, title, bytes, redactions, resource: await ports.sealImage(page, principal, png) };
  });
}
