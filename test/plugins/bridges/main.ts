/** Uses git, tools, a terminal and a sidecar of the package in `../processes`. Each command reports in a file. */
import { plugin, type Call } from '../client.ts';
import { createViews, h } from '../view-builder.ts';

/**
 * Turns a rejection into its message, so that an expected failure becomes a value for the report.
 * A call that succeeds passes its own value through, which shows that nothing was refused.
 */
const refusal = (call: Promise<unknown>): Promise<unknown> => call.catch((error: Error) => error.message);
const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, 50));

export const activate = plugin((client) => {
  const { command, on, call: ambient } = client;
  // Registers the command `bridges.<name>` and writes what `work` resolves with to
  // `.git/<name>.json` under the first workspace root. Inside `.git` the report doesn't turn up in
  // `git status` as a change.
  const reporting = (name: string, work: (call: Call, root: unknown) => Promise<unknown>): void =>
    command(`bridges.${name}`, async ({ call }) => {
      const [root] = await call('workspace.roots');
      // A failure is reported as `{ failed }`, so the file gets written whether or not `work`
      // succeeds.
      const report = await work(call, root).catch((error: Error) => ({ failed: error.message }));
      await call('fs.writeTextIn', root, `.git/${name}.json`, JSON.stringify(report));
    });
  // Settled by the listener below and awaited by `run`. It settles once, so later exits leave its
  // value as it is.
  const nativeEnd = Promise.withResolvers<unknown>();
  on('process-exit', ({ nativeState }) => {
    if (nativeState && nativeState.snapshot.state !== 'running') nativeEnd.resolve(nativeState.snapshot.exitCode);
  });

  reporting('status', async (call, root) => {
    const { stdout } = await call<{ stdout: string }>('git.run', ['status', '--porcelain'], null);
    // A porcelain line is two marks, a space and the path, so ` M changed.txt` gives `changed.txt`
    // after three characters.
    const pathsOf = (mark: string): string[] =>
      stdout.split('\n').flatMap((line) => (line.startsWith(mark) ? [line.slice(3)] : []));
    const modified = pathsOf(' M');
    // Both calls are parts of one status: they share the sequence, the second starts where the
    // first ends, and only the second is final. With one modified file the offsets are 0 and 1.
    const shown = await Promise.all([
      call('ui.setGitStatusIn', root, { modified }, { sequence: 1, offset: 0, final: false }),
      call('ui.setGitStatusIn', root, { added: pathsOf('??') }, { sequence: 1, offset: modified.length, final: true }),
    ]);
    return { shown, remote: await call('git.remoteUrl'), problems: await call('problems.all') };
  });

  reporting('run', async (call, root) => {
    // Not awaited here, since it would hold the command for ten minutes. The id `nap` is what the
    // cancel below names, and the report awaits the result afterwards.
    const sleeping = call(
      'exec.run',
      'sh',
      ['-c', 'touch .git/sleeping; exec sleep 600'],
      await projectOf(call),
      null,
      'nap',
    );
    // The shell makes this file just before it becomes `sleep`, so seeing it proves that the
    // process runs before it is cancelled.
    while (!(await call('fs.readDirIn', root, '.git')).some(({ name }: { name: string }) => name === 'sleeping')) {
      await pause();
    }
    await call('exec.cancel', 'nap');
    const cat = await call('native.start', 'tool', 'cat', {});
    // The inner write runs first, and its result is the revision that closing the input takes.
    // `cat` ends only once its input is closed.
    await call('native.closeInput', cat.process, await call('native.write', cat.process, cat.inputRevision, 'purr'));
    const status = await call('native.run', 'git', 'status', {}, { cwd: { root, relativePath: '' } });
    const stream = await call('textStream.create', { mode: 'log' });
    await call('textStream.append', stream, 'a line');
    await call('textStream.end', stream);
    // Members are evaluated in order, so `cat` has ended before its output is read for `heard`.
    return {
      slept: (await sleeping).code,
      catEnded: await nativeEnd.promise,
      heard: (await call('textStream.read', cat.stdout, 0)).text,
      status: status.stdout,
      written: (await call('textStream.read', stream, 0)).text,
      hasGit: (await call('tools.status', 'git'))?.installed,
    };
  });

  // Set by `bridges.terminal` and read by `bridges.reveal`, which therefore has to run second.
  let job: unknown;
  reporting('terminal', async (call) => {
    const options = { title: 'Sample job', cwd: await projectOf(call), backgroundOnClose: true };
    // Launched twice with the same arguments. The shell works out the sum, so `job-42` can only
    // come from output and not from the echoed command, and `cat` keeps the process alive.
    const launch = ['terminal.launch', 'sh', ['-c', 'echo job-$((6*7)); exec cat'], options] as const;
    job = (await call(...launch)).terminal;
    return { revealed: await call('terminal.reveal', job), second: await refusal(call(...launch)) };
  });
  reporting('reveal', (call) => call('terminal.reveal', job));

  reporting('line', (call) => call('terminal.run', 'echo line-$((6*7))', {}));
  reporting('operation', (call) =>
    call('terminal.launchSpec', { tool: 'git', operation: 'version', title: 'Sample version' }).then(() => null),
  );

  createViews(client).panel('page', async (view) => {
    // Drawn before `read` runs, because rendering needs the id of the canvas.
    view.draw(h('canvas', { as: 'page' }), h('p', { as: 'text' }));
    async function read(): Promise<string> {
      const { doc } = await ambient('documents.pdf.open', `${await projectOf(ambient)}/.git/page.pdf`, null);
      // The box is two corners: `[0, 0, 120, 80]` gives a width of 120 and a height of 80.
      const [, , width, height] = (await ambient('documents.pdf.page', doc, 1)).view;
      const options = { page: 1, scale: 1, rotation: 0, ratio: 1, width, height };
      await ambient('documents.pdf.render', doc, view.viewId, view.ids['page'], options);
      return (await ambient('documents.pdf.text', doc, 1, 0)).items[0].str;
    }
    view.fill('text', String(await refusal(read())));
  });

  reporting('connect', async (call) => {
    const sidecarHandshake = JSON.parse(
      await call('fs.readTextIn', (await call('workspace.roots'))[0], '.git/handshake'),
    );
    const process = await call('process.start', '', [], { sidecar: 'http', sidecarHandshake });
    const ready = await call('process.sidecarReady', process);
    const draft = await call('ui.promptSecret', 'Password of the database');
    const body = JSON.stringify({ operation: 'open', payload: { name: 'db' } });
    const request = { method: 'POST', timeoutMs: 30_000, body };
    // The password travels as a draft under `secrets`, apart from the request's body.
    const answer = await call('process.sidecarCall', process, '/echo', request, 'open', {
      secrets: { password: { draft } },
    });
    const { pid, auth } = JSON.parse(answer.body);
    // `unasked` goes through the ambient call, outside this command's invocation, and records the
    // error text if that is refused.
    return {
      isReady: ready.ok,
      draft,
      pid,
      backwards: auth,
      unasked: await refusal(ambient('ui.promptSecret', 'Again')),
    };
  });
});

async function projectOf(call: Call): Promise<string> {
  return (await call('git.run', ['rev-parse', '--show-toplevel'], null)).stdout.trim();
}
