/*
 * Shows whether a shell command that an agent started outlives its session. For each tool a
 * scripted model asks for a long `sleep`, the permission is granted, and the matching processes
 * are printed before and after the session ends. Each tool sleeps for a different time, which
 * tells its processes from the others'.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { trySession } from '#core/main/agents/sessions/transport/testing.ts';
import { startModelServer } from '#test/agents/model-server.ts';
import { makeFolder } from '#test/driver/fixture.ts';
const S = { model: 'default', effort: null };
for (const [tool, mark] of [['codex', '43211'], ['claude', '43212'], ['copilot', '43213']] as const) {
  const folder = makeFolder();
  const model = await startModelServer();
  const command = `sleep ${mark}`;
  model.next(tool === 'claude' ? { tool: 'Bash', input: { command, description: 'x' } } : tool === 'codex' ? { tool: 'exec_command', input: { cmd: command } } : { tool: 'bash', input: { command, description: 'x', mode: 'sync', initial_wait: 30 } }, { text: 'done' }, { text: 'done' });
  const session = await trySession({ tool, folder, modelUrl: model.url });
  await session.transport.start();
  await session.transport.input('one', S);
  for (let i = 0; i < 200 && !session.events.some((e) => e.type === 'permission-request'); i++) await delay(50);
  const r = session.events.find((e) => e.type === 'permission-request') as any;
  if (r) await session.transport.permission(r.payload.requestId, 'once');
  // The brackets keep `grep` from finding its own command line. Without a match it exits with 1,
  // which throws and becomes 'none'.
  const ps = () => { try { return execFileSync('bash', ['-c', `ps -eo pid,ppid,pgid,sid,args | grep "[s]leep ${mark}"`], { encoding: 'utf8' }).trim(); } catch { return 'none'; } };
  for (let i = 0; i < 200 && !/ sleep \d+$/m.test(ps()); i++) await delay(50);
  console.log(tool, 'asked', !!r, 'pids', session.pids, '\n' + ps());
  const t = Date.now();
  await session.end().catch((e) => console.log('end', e.message));
  await delay(1000);
  // The time includes the second of waiting above.
  console.log('after', Date.now() - t, '\n' + ps());
  await model.close();
}
process.exit();
