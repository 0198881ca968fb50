/*
 * Connects a window's file calls to the code that checks access and touches the disk. A call
 * becomes an actor, either the person or a plugin, the operation runs under the signal of the
 * page's room, and `tellingPath` gives most failures the path they concern. What outlives a single
 * call, such as streams, watches and removed entries, sits in the `FileRooms` that registration
 * returns. The person's text saves, renames and resource changes also pass through `versions`.
 */
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';

import { fileChannels } from '#contracts/shared/channels/files.ts';
import type { Call, CallOwner, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { WrittenFile } from '#contracts/shared/files/file-records.ts';
import type { Page, Shell } from '#contracts/shared/shell/index.ts';

import type { FileAccess } from '../../filesystem/access/file-access.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import { ExternalFileAccess, askToOpenExternalFile } from '../../filesystem/access/external-file.ts';
import { foundBulkText } from '../../filesystem/codec/read-text.ts';
import { tellingPath } from '../../filesystem/displayable-error.ts';
import { type PathFileActor, authorizeFor, controlOf } from '../../filesystem/effects/actor.ts';
import { createBulkFileEffects } from '../../filesystem/effects/bulk-file-effects.ts';
import { copyPath } from '../../filesystem/effects/copy-path.ts';
import { createPathFileEffects } from '../../filesystem/effects/path-file-effects.ts';
import { mutateFileResource } from '../../filesystem/effects/resource-mutation.ts';
import { readVisibleEntries } from '../../filesystem/listing/visible-entries.ts';
import { readFileForWindow } from '../../filesystem/streams/read-for-window.ts';
import { opensByRunning } from '../../platform/process/tools/opens-by-running.ts';
import type { SavedVersions } from '../../workspace/history/saved-versions.ts';
import type { WindowWorkspaceContexts } from '../../workspace/contexts.ts';
import type { WindowQuestions } from '../../filesystem/access/window-questions.ts';
import { FileRooms, type FileRoomPorts, type RetainFilePermission } from './file-rooms.ts';

/**
 * The `Pick`s keep each service to the members used here, so plain objects can take their place,
 * as in the process test.
 */
export interface FileChannelPorts {
  readonly access: FileAccess;
  readonly contexts: Pick<WindowWorkspaceContexts, 'run'>;
  readonly shell: Pick<Shell, 'trash' | 'reveal' | 'openPath'>;
  /** Asks the window whose call is running. */
  readonly questions: Pick<WindowQuestions, 'ask'>;
  /** The person's standing answer to files outside the project, kept in the project's settings. */
  readonly externalFiles: { alwaysAllowed(): boolean; rememberAlways(): void };
  /** The id of the enabled plugin that a principal names in a window; throws for any other. */
  readonly pluginOf: (page: Page, principal: string) => string;
  /** Carries out the saves of texts that are no plugin's. */
  readonly versions: Pick<SavedVersions, 'keep' | 'keepReplaced' | 'keepMoved'>;
  readonly retainFilePermission?: RetainFilePermission;
  /** Told before a plugin changes anything on disk. */
  readonly onDispatchedEffect?: (pluginId: string) => void;
  readonly filesChanged?: FileRoomPorts['filesChanged'];
}

/** Serves the windows' files. Call `release` of the answer when a page's life ends. */
export function registerFileChannels(channels: ChannelRegistrar, ports: FileChannelPorts): FileRooms {
  const { access, contexts, shell, questions, externalFiles, pluginOf, versions, onDispatchedEffect } = ports;
  const rooms = new FileRooms({
    // A folder may stay open while the project changes, and be followed anew long after the call.
    authorizeFolder: (page, folder) => contexts.run(page, () => access.assert(folder, 'read')),
    retainFilePermission: ports.retainFilePermission,
    filesChanged: ports.filesChanged,
    // Made per signal, which goes on to the question, so the asking is tied to the life of whoever
    // owns the signal.
    externalFiles: (signal) =>
      new ExternalFileAccess({
        allowed: (target) => access.allows(target, 'read'),
        alwaysAllowed: externalFiles.alwaysAllowed,
        // No plugin id goes along, so the permission is the window's own and not a plugin's.
        grant: (target) => access.grant(target),
        ask: (target) => askToOpenExternalFile(questions, target, signal),
        rememberAlways: externalFiles.rememberAlways,
      }),
  });
  // Operations on single paths; every handler shares this one set, so the access check and the
  // notice about plugins stay the same for all.
  const effects = createPathFileEffects({
    access,
    trash: (path) => shell.trash(path),
    ...(onDispatchedEffect === undefined ? {} : { onDispatchedEffect }),
  });
  const bulk = createBulkFileEffects(access, onDispatchedEffect);

  // Runs a call inside the scope of the sender's room, so that its signal belongs to the page.
  // `assertCurrent` throws once that signal is aborted, which lets an operation stop before its
  // next step.
  const owner: CallOwner = (event, run) =>
    rooms.of(event.sender).scope.run(async (signal) => run({ signal, assertCurrent: () => signal.throwIfAborted() }));

  // Without a principal the call itself is the actor and stands for the person. With one, the
  // lookup throws at once for a plugin that is not enabled, before any file is touched.
  const actorOf = (call: Call, principal?: string): PathFileActor => {
    if (principal === undefined) return call;
    const pluginId = pluginOf(call.page, principal);
    return {
      pluginId,
      signal: call.signal,
      // Checked anew at each use: a plugin disabled while its call is running fails here, though
      // the page is still alive. The lookup is made for its throw, not its answer.
      assertCurrent() {
        call.assertCurrent();
        pluginOf(call.page, principal);
      },
    };
  };

  channels.handle(
    fileChannels.readFile,
    async (call, path, options = {}, principal) => {
      // Has to come before the read, which needs the permission the answer may bring. A plugin's
      // read skips it, so a plugin cannot make this question appear.
      if (principal === undefined) await rooms.of(call.page).external.ensure(path);
      // Hands a plugin's stream to the page's room, where it can be found by its id.
      const keep: Parameters<typeof readFileForWindow>[4] = (id, read) =>
        rooms.of(call.page).ownPluginFileStream(id, read);
      return tellingPath(readFileForWindow(access, actorOf(call, principal), path, options, keep), path);
    },
    owner,
  );
  // The second half of a large read: `readFile` answers with a request id, and pieces flow only
  // after this call names it.
  channels.handle(fileChannels.fileReadStart, ({ page }, requestId) => rooms.of(page).startStream(requestId), owner);
  // Tells the stream that the window has taken a piece.
  channels.on(fileChannels.fileReadReceived, ({ page }, requestId) => rooms.of(page).receivedPiece(requestId));
  channels.on(fileChannels.fileReadCancel, ({ page }, requestId) => rooms.of(page).cancelStream(requestId));
  channels.handle(
    fileChannels.readFileSnapshot,
    async (call, path) => {
      const found = await tellingPath(effects.readTextSnapshot(call, path), path);
      // A snapshot that was not found is passed on as it is. Otherwise the form is copied and its
      // content added as bulk text, which need not be one string.
      return found && { ...found.form, content: await foundBulkText(found, controlOf(call)) };
    },
    owner,
  );
  channels.handle(fileChannels.readFileBytes, (call, path) => tellingPath(bulk.readBytes(call, path), path), owner);
  channels.handle(
    fileChannels.readWorkspaceBytes,
    async (call, path, maxBytes) => {
      // Judges the path that `assert` answers, not the one asked for. A file outside the project
      // that the person has allowed passes the first check and fails the second.
      const inWorkspace = (target: string): string => {
        const real = access.assert(target, 'read');
        if (access.workspaceRootForPath(real) === null) throw new Error(`${target} lies outside the workspace`);
        return real;
      };
      // Any failure becomes null, a refused path as much as a missing file, so the caller cannot
      // tell them apart.
      return (await readAuthorizedFileBounded(path, inWorkspace, maxBytes, call).catch(() => null))?.bytes ?? null;
    },
    owner,
  );
  channels.handle(
    fileChannels.writeFile,
    async (call, path, text, options, principal) => {
      // Resolved before anything else, so an unknown plugin fails without a version being kept.
      const actor = actorOf(call, principal);
      // Not started yet, because `versions.keep` decides when it runs. The folder is named first
      // so that a missing one is reported instead of the file.
      const write = (): Promise<WrittenFile> =>
        tellingPath(effects.writeText(actor, path, text, options), dirname(path), path);
      // A plugin's save is written directly and leaves no version.
      if (principal !== undefined) return write();
      return versions.keep({ actor, path, text, ...options }, write);
    },
    owner,
  );
  // Changes nothing on disk; it answers whether this actor could write there.
  channels.handle(
    fileChannels.assertFileWritable,
    (call, path, principal) => effects.assertWritable(actorOf(call, principal), path),
    owner,
  );
  channels.handle(
    fileChannels.writeBinary,
    (call, path, base64, principal) =>
      tellingPath(bulk.writeBinary(actorOf(call, principal), path, base64), dirname(path), path),
    owner,
  );
  channels.handle(
    fileChannels.mutateFileResource,
    (call, mutation) => {
      const { kind, path, newPath } = mutation;
      // What may be overwritten is the target if there is one, else the path itself: renaming `a`
      // to `b` keeps `b`, while a mutation with only `a` keeps `a`.
      const mutate = (): Promise<void> =>
        versions.keepReplaced({ actor: call, path: newPath ?? path }, () =>
          tellingPath(mutateFileResource(effects, access, call, mutation), path, newPath),
        );
      // A rename is wrapped twice: `keepMoved` outside for the way from old to new path,
      // `keepReplaced` inside for what stood at the new one.
      return kind === 'rename' && newPath !== undefined ? versions.keepMoved(call, path, newPath, mutate) : mutate();
    },
    owner,
  );

  channels.handle(fileChannels.statFile, (call, path) => tellingPath(bulk.stat(call, path), path), owner);
  channels.handle(
    fileChannels.readDir,
    async (call, directory) => {
      // Outside `tellingPath`, so a refusal keeps its own words. The listing uses the allowed
      // path, but its errors name the one asked for.
      const allowed = authorizeFor(access, call, 'read')(directory);
      return tellingPath(readVisibleEntries(allowed, controlOf(call)), directory);
    },
    owner,
  );
  // The folder goes first to `tellingPath` here too, since creating fails on a missing parent.
  channels.handle(
    fileChannels.createFile,
    (call, path) => tellingPath(effects.createFile(call, path), dirname(path), path),
    owner,
  );
  channels.handle(
    fileChannels.createDir,
    (call, path) => tellingPath(effects.createDir(call, path), dirname(path), path),
    owner,
  );
  // Both paths are told, as either end can be the cause of a failure.
  channels.handle(
    fileChannels.rename,
    (call, from, to) =>
      tellingPath(
        versions.keepMoved(call, from, to, () => effects.rename(call, from, to)),
        from,
        to,
      ),
    owner,
  );
  channels.handle(
    fileChannels.copyPath,
    (call, from, to) => tellingPath(copyPath(access, call, from, to), from, to),
    owner,
  );
  channels.handle(fileChannels.trash, (call, path) => tellingPath(effects.trash(call, path), path), owner);
  // The removed entry is held in the page's room and answered as an id, so it can be brought back
  // only through the same page.
  channels.handle(
    fileChannels.removeEntry,
    (call, path, recursive) =>
      tellingPath(rooms.of(call.page).removed.remove(effects, access, call, path, recursive), path),
    owner,
  );
  // No `tellingPath` here: the call brings just an id, not a path.
  channels.handle(
    fileChannels.restoreEntry,
    (call, id) => rooms.of(call.page).removed.restore(effects, access, call, id),
    owner,
  );
  channels.handle(
    fileChannels.openPath,
    (call, path) => tellingPath(showInFileManager(shell, access, call, path), path),
    owner,
  );

  channels.handle(
    fileChannels.watchFolders,
    async ({ page }, folders) => {
      const room = rooms.of(page);
      // Awaited before the documents are looked at, so a change is caught either by the new watch
      // or by the check after it, with no gap between them.
      await room.folders.follow(folders);
      // Nobody told what happened to the folders of open documents until now.
      room.documents.changedAround(folders);
    },
    owner,
  );
  channels.handle(
    fileChannels.watchDocuments,
    ({ page }, paths) => {
      // Paths that may not be read are left out quietly; `assert` would throw for them and lose
      // the readable ones as well.
      const readable = paths.filter((path) => access.allows(path, 'read'));
      return rooms.of(page).documents.follow(new Map(readable.map((path) => [path, access.assert(path, 'read')])));
    },
    owner,
  );
  return rooms;
}

/** A folder opens as such. A file, and a folder that is a program, would run: it is shown in the one that holds it. */
async function showInFileManager(
  shell: FileChannelPorts['shell'],
  access: FileAccess,
  actor: PathFileActor,
  target: string,
): Promise<void> {
  // Comes before `stat`, so nothing is learnt about a path the actor may not read.
  const path = authorizeFor(access, actor, 'read')(target);
  // Follows links, so a link to a folder counts as a folder.
  const status = await stat(path);
  if (!status.isDirectory() || opensByRunning(path)) {
    await shell.reveal(path);
    return;
  }
  const failure = await shell.openPath(path);
  // `openPath` reports a failure as text, so it is thrown here for the window to see it.
  if (failure !== '') throw new Error(failure);
}
