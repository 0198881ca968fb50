/** Works with the project's files, a large log and files that the person chooses. Each command reports in a file. */
import { plugin, type Call } from '../client.ts';

export const activate = plugin(({ command }) => {
  // Registers the command files.<name>, which writes its result to <name>.json in the first root.
  // If the work fails, the file holds the message under "failed", so whoever waits for the file
  // gets an answer either way.
  const reporting = (name: string, work: (call: Call, root: unknown) => Promise<unknown>): void =>
    command(`files.${name}`, async ({ call }) => {
      const [root] = await call('workspace.roots');
      const report = await work(call, root).catch((error: Error) => ({ failed: error.message }));
      await call('fs.writeTextIn', root, `${name}.json`, JSON.stringify(report));
    });
  // Takes a call that is already under way. If it succeeds after all, its value goes into the
  // report and shows that nothing was refused.
  const refusal = (call: Promise<unknown>): Promise<unknown> => call.catch((error: Error) => error.message);

  reporting('tidy', async (call, root) => {
    const data = await call('storage.getDataRoot');
    await call('fs.writeTextIn', data, 'kept', await call('fs.readTextIn', root, 'notes/a.txt'));
    // Copied and listed before the file goes to the trash, so the list still contains it and the
    // copy can be read afterwards.
    const listed = await call('fs.readDirIn', root, 'notes');
    await call('fs.trashIn', root, 'notes/a.txt');
    return {
      listed,
      kept: await call('fs.readTextIn', data, 'kept'),
      escape: await refusal(call('fs.readTextIn', root, 'outside/secret')),
      byPath: await refusal(call('fs.readText', '/etc/hostname')),
      asset: await call('resource.readAsset', 'help', 5),
      noAsset: await call('resource.readAsset', '../files/help.txt', 0),
      pastItsEnd: await refusal(call('resource.readAsset', 'help.txt', 13)),
      withoutGesture: await refusal(call('ui.pickFile')),
    };
  });

  reporting('export', async (call, root) => {
    const target = await call('ui.pickSaveTarget', 'exported.log');
    const log = await call('resource.snapshot', root, 'large.log');
    const cursor = await call('resource.openStream', log);
    let text = '';
    // The first round adds the empty string and then fetches the first piece. Null marks the end,
    // so an empty piece wouldn't stop the loop.
    for (let piece = ''; piece !== null; piece = await call('resource.readStream', cursor)) text += piece;
    const { stream, lines } = await call('resource.openLines', log);
    // Asks for ten lines from the second last on: of 100 lines, it starts at 98 and only two are
    // left to give.
    const last = await call('resource.readLines', stream, lines - 2, 10);
    await call('resource.export', log, target);
    // A replacement character would mean that a character was cut in two between pieces.
    return { length: text.length, isWhole: !text.includes('\uFFFD'), lines, last };
  });

  reporting('pick', async (call) => {
    const { file, displayName } = await call('ui.pickFile');
    const snapshot = await call('resource.snapshotPicked', file);
    const text = await call('resource.readText', snapshot);
    await call('resource.close', snapshot);
    // Asked after the snapshot was closed, to record how the host answers for a closed one.
    return { displayName, text, closed: await refusal(call('resource.stat', snapshot)) };
  });
});
