/*
 * Connects the decoder channels to the decoder service. Every handler first turns the call and its
 * principal into an actor, and the service receives that actor in place of the principal. Opening,
 * reading and printing ask for a running actor, while closing uses a lookup of its own that may
 * find none.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginDecoderChannels as rows } from '#contracts/shared/channels/plugins/decoder.ts';
import type { Page, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { PluginDecoderService } from '../../plugin-host/runtime/decoder/service.ts';
import type { PluginCallActors } from './resources/resource-calls.ts';

export function registerPluginDecoderIpc(
  channels: Pick<ChannelRegistrar, 'handle'>,
  decoder: PluginDecoderService,
  { running, closing }: PluginCallActors,
  windowFor: (page: Page) => ShellWindow | undefined,
): void {
  channels.handle(rows.renderDecodedImage, (call, path, request, principal) =>
    decoder.renderImage(running(call, principal), path, request),
  );
  channels.handle(rows.readDecodedImagePart, (call, token, index, principal) =>
    decoder.imagePart(running(call, principal), token, index),
  );
  channels.handle(rows.openDecodedPdf, (call, path, password, principal) =>
    decoder.openPdf(running(call, principal), path, password),
  );
  channels.handle(rows.callDecodedPdf, (call, handle, verb, options, principal) =>
    decoder.callPdf(running(call, principal), handle, verb, options),
  );
  // Printing is the one call that also needs the window of the calling page, which may be
  // undefined.
  channels.handle(rows.printDecodedPdf, (call, handle, principal) =>
    decoder.printPdf(running(call, principal), handle, windowFor(call.page)),
  );
  channels.handle(rows.closeDecodedPdf, async (call, handle, principal) => {
    // Without an actor the close ends quietly and the service isn't called, so a late close is no
    // error for the window.
    const actor = closing(call, principal);
    if (actor) await decoder.closePdf(actor, handle);
  });
}
