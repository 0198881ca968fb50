/*
 * Connects the channels for snapshots, generated editor snapshots, text readers and text streams
 * to the registries that hold them. Each call first turns its principal into an actor, whose owner
 * and installation ids tell the registry whose holdings are meant. Work calls need a running
 * plugin, while closes and aborts also accept a bearer that has ended and then do nothing. Binary
 * content goes back as base64 in pieces.
 */
import { MAX_CLIPBOARD_LENGTH } from '#contracts/shared/channels/application.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginResourceChannels as rows } from '#contracts/shared/channels/plugins/resources.ts';
import { MAX_BINARY_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import { BulkText } from '#contracts/shared/shell/index.ts';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { BASE64_PIECE_BYTES } from '../../../filesystem/effects/bulk-limits.ts';
import type { PluginResourceServices } from './resource-calls.ts';

/** Serves a window's calls on the snapshots and text streams of its plugins. */
export function registerPluginResourceIpc(
  channels: Pick<ChannelRegistrar, 'handle'>,
  services: PluginResourceServices,
  writeClipboardPng: (png: Uint8Array) => Promise<void>,
): void {
  const {
    actors,
    effects,
    pluginResources: resources,
    pluginResourceText: lines,
    pluginTextStreams: streams,
  } = services;
  /** The window and the installation, as the registries take them. */
  const holder = (...call: Parameters<typeof actors.running>): [string, string] => {
    // Throws for a principal that is not valid for this page, so the registry is not reached. The
    // order of the pair matters, because callers spread it as the first two arguments.
    const { ownerId, installationId } = actors.running(...call);
    return [ownerId, installationId];
  };

  channels.handle(rows.snapshotResource, (call, root, location, principal) =>
    effects.snapshot(actors.running(call, principal), root, location),
  );
  channels.handle(rows.closeResource, (call, resource, principal) => {
    const actor = actors.closing(call, principal);
    // No actor means that the bearer has ended and its holdings went with it, so the close
    // succeeds without doing anything.
    if (actor) effects.close(actor, resource);
  });
  channels.handle(rows.readResourceBase64, async (call, resource, principal) => {
    const actor = actors.running(call, principal);
    return base64Of(
      await resources.readOwned(actor.ownerId, actor.installationId, resource, MAX_BINARY_FILE_BYTES, actor),
    );
  });

  channels.handle(rows.copyResourceImage, async (call, resource, principal) => {
    const png = await resources.generatedPng(...holder(call, principal), resource, MAX_CLIPBOARD_LENGTH);
    // Making the image takes time, and the call may have lapsed meanwhile. Without this check, a
    // window that is gone could still replace the person's clipboard.
    call.assertCurrent();
    await writeClipboardPng(png);
  });

  // A generated snapshot is begun with its byte count or content, as the registry takes it, then
  // appended to in numbered steps and sealed with a digest. The later calls name it by ticket.
  channels.handle(rows.beginEditorSnapshot, (call, bytes, principal) =>
    resources.beginGenerated(...holder(call, principal), bytes),
  );
  channels.handle(rows.appendEditorSnapshot, (call, ticket, sequence, bytes, principal) =>
    resources.appendGenerated(...holder(call, principal), ticket, sequence, bytes),
  );
  channels.handle(rows.sealEditorSnapshot, (call, ticket, digest, principal) =>
    resources.sealGenerated(...holder(call, principal), ticket, digest),
  );
  channels.handle(rows.abortEditorSnapshot, (call, ticket, principal) => {
    const actor = actors.closing(call, principal);
    if (actor) resources.abortGenerated(actor.ownerId, actor.installationId, ticket);
  });

  channels.handle(rows.openResourceText, (call, resource, principal) =>
    lines.open(...holder(call, principal), resource),
  );
  channels.handle(rows.readResourceTextLines, (call, reader, start, count, principal) =>
    lines.lines(...holder(call, principal), reader, start, count),
  );
  channels.handle(rows.closeResourceText, (call, reader, principal) => {
    const actor = actors.closing(call, principal);
    if (actor) lines.close(actor.ownerId, actor.installationId, reader);
  });

  channels.handle(rows.textStreamRead, (call, stream, cursor, principal) =>
    streams.read(...holder(call, principal), stream, cursor),
  );
  // The wait ends early when the call is aborted, through a signal that follows the call's own.
  channels.handle(rows.textStreamWait, (call, stream, cursor, timeoutMs, principal) =>
    streams.waitReady(...holder(call, principal), stream, cursor, timeoutMs, AbortSignal.any([call.signal])),
  );
  channels.handle(rows.textStreamClose, (call, stream, principal) => {
    const actor = actors.closing(call, principal);
    if (actor) streams.close(actor.ownerId, actor.installationId, stream);
  });
}

/**
 * Encodes piece by piece, so that a large file does not hold up the main process in one long step.
 * An empty buffer gives a text without pieces.
 */
async function base64Of(bytes: Buffer): Promise<BulkText> {
  const pieces: Uint8Array[] = [];
  for (let at = 0; at < bytes.length; at += BASE64_PIECE_BYTES) {
    // Yields a turn of the event loop between pieces; content that fits in one piece is encoded
    // without waiting.
    if (at > 0) await nextTurn();
    // The joined pieces are one valid text only if the piece size is a multiple of three. Three
    // bytes become four characters without padding, whereas a piece of four would put `==` in the
    // middle. Base64 is plain ASCII, so latin1 stores one byte per character.
    pieces.push(Buffer.from(bytes.toString('base64', at, at + BASE64_PIECE_BYTES), 'latin1'));
  }
  return new BulkText(pieces);
}
