/*
 * Runs the built application over a temporary folder and debugs a TypeScript file through the
 * page's own `vorn` API. Inside the page it sets a breakpoint, starts a session, waits for the
 * stop and evaluates in the stopped frame. The process ids that come back are then compared with
 * the running `node` processes. The application is quit in one case and killed in the other, and
 * after both neither process may remain.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { PATIENCE, processesWith } from './testing/debug-host.ts';

test.each(['quit', 'crash'])(
  'the built application stops a TypeScript file with its own adapter; a %s ends both',
  async (end) => {
    const folder = makeFolder({ 'a.ts': 'const answer: number = 42;\nsetInterval(() => answer, 1000);\n' });
    const program = join(folder, 'a.ts');
    await using application = await startApplication({ folder });
    const stop = await application.page.evaluate(
      async ([cwd, program]) => {
        const { vorn } = globalThis as unknown as { vorn: HostApi };
        // The listener is in place before the start, so a stop that comes before `debugStart` has
        // answered is not missed.
        const stopped = new Promise<number>((resolve) =>
          vorn.onDebugEvent((event) => {
            if (event.kind === 'state' && event.state.status === 'stopped') resolve(event.state.stoppedThreadId!);
          }),
        );
        await vorn.debugSetBreakpoints(program, [{ line: 2 }]);
        const options = { cwd, admissionId: await vorn.debugStartAdmission() };
        const answer = await vorn.debugStart({ name: 'a.ts', type: '', request: 'launch', program, cwd }, options);
        if (!answer.ok) throw new Error(answer.error);
        const { sessionId } = answer.state;
        const [frame] = await vorn.debugStackTrace(sessionId, await stopped);
        // This runs inside the program, so `process.ppid` is the adapter that started it and
        // `process.pid` the program itself. A result such as `42,100,101` becomes three numbers.
        const asked = await vorn.debugEvaluate(sessionId, '[answer, process.ppid, process.pid].join()', frame?.id);
        return { ...frame, numbers: asked.result.match(/\d+/g)?.map(Number) ?? [] };
      },
      [folder, program] as const,
    );
    expect(stop).toMatchObject({ filePath: program, line: 2 });
    const [answer, ...adapterAndProgram] = stop.numbers;
    const stillRunning = () => adapterAndProgram.filter((id) => processesWith('node').includes(id));
    // Both processes must be seen alive first, or the empty list below would prove nothing.
    expect([answer, stillRunning().length]).toEqual([42, 2]);

    if (end === 'crash') {
      await application.kill();
    } else {
      await application.page.evaluate(() => (globalThis as unknown as { vorn: HostApi }).vorn.automationQuit?.());
      expect(await application.ended()).toBe(0);
    }
    await expect.poll(stillRunning, PATIENCE).toEqual([]);
    expect(application.output).not.toMatch(/cleanup failed/);
  },
);
