/*
 * Runs a real program under the debugger and checks that its secret value reaches an agent only
 * when the setting or the person allows it. The program is first stopped where the value is set.
 * The same set of calls is then made under "never" and "ask" with the person withholding, and at
 * the end sharing is allowed, which proves that the secret would otherwise have shown.
 */
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { APPLICATION } from '#test/driver/fixture.ts';
import { publishJsDebug } from '../../developer/debug/shipped-adapters.ts';
import { startIdeTools } from './testing.ts';

vi.setConfig({ testTimeout: 120_000 });

const SECRET = 'tangerine_dream';
/**
 * The long timer, about 16.7 minutes, keeps the program from ending by itself, and its callback
 * refers to the secret.
 */
const PROGRAM = `const secret = '${SECRET}';\nsetTimeout(() => console.log(secret.length), 1e6);\n`;
/** What each says when it fails: the value, the value as a code, and the value as a name. */
const THROWING = ['(() => { throw new Error(secret); })()', '(() => { throw secret; })()', 'eval(secret)'];

test('no word of a running program reaches an agent unless the person shares it, not even as a failure', async () => {
  const ide = await startIdeTools({ 'a.js': PROGRAM }, { 'ai.runtimeContext': 'never' });
  const { api, folder, host } = ide;
  publishJsDebug({ appPath: APPLICATION, built: host.built });
  // The handler reads the first element at each question, so replacing it later changes the
  // person's answer without a new handler.
  const answers = ['withhold'];
  const asked: string[] = [];
  api.onHostQuestion(({ id, detail }) => {
    asked.push(detail ?? '');
    api.answerHostQuestion(id, answers[0]!);
  });
  const launch = { name: 'App', type: '', request: 'launch', cwd: folder, program: path.join(folder, 'a.js') } as const;
  const started = await api.debugStart(launch, { cwd: folder, admissionId: await api.debugStartAdmission() });
  expect(started).toMatchObject({ ok: true });
  const { sessionId } = await ide.data('ide.debug.start', { planId: 'active-debug' });
  const stopped = async (): Promise<void> =>
    vi.waitFor(
      async () =>
        expect(await api.debugSessions()).toContainEqual(expect.objectContaining({ sessionId, status: 'stopped' })),
      { timeout: 30_000 },
    );
  await stopped();
  const point = { sessionId, path: 'a.js', line: 2 };
  // Past the first line, where the value stands.
  await api.debugStepOver(sessionId);
  await stopped();

  const everything = async (): Promise<unknown[]> => {
    // Each round makes seven calls: one plain evaluation, then an evaluation and a breakpoint
    // condition for each of the three failing expressions.
    const told: unknown[] = [await ide.invoke('ide.debug.evaluate', { sessionId, expression: 'secret' })];
    for (const expression of THROWING) {
      told.push(await ide.invoke('ide.debug.evaluate', { sessionId, expression }));
      told.push(await ide.invoke('ide.debug.setBreakpoint', { ...point, condition: expression }));
    }
    return told;
  };
  for (const choice of ['never', 'ask'] as const) {
    await api.patchSettings({ 'ai.runtimeContext': choice });
    const told = await everything();
    // The whole answers are searched as text, so the secret is found in failure messages as well
    // as in values.
    expect(JSON.stringify(told)).not.toContain(SECRET);
    expect(told).toContainEqual(
      expect.objectContaining({ outcome: expect.objectContaining({ code: 'ide_runtime_context_denied' }) }),
    );
  }
  // Four questions in all, from the evaluations under "ask". "never" refuses without asking, and
  // setting a breakpoint asks nothing. Each question shows the person the secret they are deciding
  // about.
  expect(asked).toHaveLength(1 + THROWING.length);
  expect(asked.every((detail) => detail.includes(SECRET))).toBe(true);

  answers[0] = 'share';
  expect(JSON.stringify(await ide.invoke('ide.debug.evaluate', { sessionId, expression: THROWING[0] }))).toContain(
    SECRET,
  );
  await api.patchSettings({ 'ai.runtimeContext': 'always' });
  // A breakpoint never asks, so its failure text is shown only once the setting is "always".
  // ide.data throws that text, which is why a rejection is expected.
  const refused = ide.data('ide.debug.setBreakpoint', { ...point, condition: THROWING[0] });
  await expect(refused).rejects.toThrow(SECRET);
});
