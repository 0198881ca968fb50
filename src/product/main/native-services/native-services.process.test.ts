/*
 * Runs the SSH agent service against real `ssh-agent`, `ssh-add` and `ssh-keygen` processes, in a
 * temporary home folder for each test. The first two tests go through the composed services, with
 * the person's consent and the terminal offer replaced by mocks; the last one calls the SSH
 * service directly. In each, a listing hands out entry handles and an add spends one, so a test
 * must list before it can add. The agent's socket travels only in the environment that the helpers
 * build, which keeps the agent of whoever runs the tests out of it.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { linkSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SSH_AGENT_CONTRACT } from '#contracts/plugin-api/services/host-contracts.ts';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { spawnDirectly } from '#core/main/platform/process/supervised-child.ts';
import type { HostServiceGrant } from '#core/main/plugin-host/services/authority/host-service-broker.ts';
import type { PermissionHostServiceCall } from '#core/main/plugin-host/services/calls/dispatchers.ts';
import { createProductNativeHostServices } from './native-services.ts';
import { createRunSshAdd } from './ssh-add.ts';
import { PluginSshAgentHostService } from './ssh-agent.ts';
import { program } from '#test/program.ts';

type Entries = { readonly displayName: string; readonly entryRef: object }[];

/**
 * The contract's `coordinate` becomes the grant's `catalog`, the member by which the services
 * recognise an SSH grant.
 */
function sshGrant(operationId: string): HostServiceGrant {
  const { coordinate: catalog, contractDigest, address, credential } = SSH_AGENT_CONTRACT;
  return { ok: true, pluginId: 'ssh', operationId, catalog, contractDigest, address, credential } as never;
}

/**
 * `-D` keeps the agent in the foreground, so the spawned process is the agent itself and `kill`
 * ends it. Waiting for its first output keeps the tests from connecting before it has started.
 */
async function startAgent(folder: string): Promise<NodeJS.ProcessEnv> {
  const socket = path.join(folder, 'agent');
  const agent = spawn('ssh-agent', ['-D', '-a', socket], { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void agent.kill());
  await once(agent.stdout, 'data');
  return { PATH: process.env['PATH'], HOME: folder, SSH_AUTH_SOCK: socket };
}

/**
 * The composed services over one home folder, with the handles a test needs to steer them. Time
 * stands still at 1000 until a test moves `clock.now`.
 */
async function start() {
  const homeDir = temporaryFolder();
  const folder = path.join(homeDir, '.ssh');
  mkdirSync(folder);
  // An empty phrase makes a key that `ssh-add` takes without a question; any other makes one that
  // needs the person.
  const key = (name: string, phrase = ''): void => {
    execFileSync(program('sshKeygen'), [
      '-q',
      '-t',
      'ed25519',
      '-C',
      name,
      '-N',
      phrase,
      '-f',
      path.join(folder, name),
    ]);
  };
  const environment = await startAgent(homeDir);
  const clock = { now: 1000 };
  const runSshAdd = createRunSshAdd(() => environment);
  const sshAgent = new PluginSshAgentHostService({ homeDir, runSshAdd, now: () => clock.now, platform: 'linux' });
  const allowed = vi.fn(async () => true);
  const offerTerminal = vi.fn(async () => {});
  const onDispatchedEffect = vi.fn();
  const services = createProductNativeHostServices(
    {
      hostServiceEffects: {},
      plugins: {
        composition: {},
        // The installation here must equal the one in `caller`, or each SSH call throws
        // `host_service_revoked`. With the empty composition above and no credential codec, a
        // grant falls through to the SSH branch.
        hostServiceEffectSubject: () => ({ installationId: 'installation', packageDigest: 'digest' }),
      } as never,
      sshAgent,
      allowed,
      offerTerminal,
      onDispatchedEffect,
      spawn: spawnDirectly,
      environment,
    },
    { credential: () => null } as never,
  );
  onTestFinished(() => services.dispose());
  const caller = { pluginId: 'ssh', installationId: 'installation', scopeKey: null, assertCurrent: () => {} };
  const list = async (): Promise<Entries> => {
    const answer = await services.call(sshGrant('listKeys'), null, caller);
    expect(answer).toMatchObject({ outcome: 'ok' });
    return (answer as unknown as { value: { entries: Entries } }).value.entries;
  };
  // An add goes through `permission`, so `allowed` is asked each time. The empty `sender` is what
  // `offerTerminal` later receives as its page.
  const add = (input: unknown) => {
    const call = { grant: sshGrant('addKey'), input, pluginId: 'ssh', sender: {}, assertCurrent: () => {} };
    return services.permission({
      ...call,
      hostServiceCallsHangFromConsent: () => {},
    } as unknown as PermissionHostServiceCall);
  };
  // `ssh-add -l` exits with a failure when the agent holds no key, which makes `execFileSync`
  // throw. The empty text stands for that, and equally for an agent that cannot be reached.
  const held = (): string => {
    try {
      return execFileSync('ssh-add', ['-l'], { env: environment, encoding: 'utf8', stdio: 'pipe' });
    } catch {
      return '';
    }
  };
  return { homeDir, folder, key, clock, services, allowed, offerTerminal, onDispatchedEffect, list, add, held };
}

test("the person's keys are listed by name, and one is added to the running agent", { timeout: 30_000 }, async () => {
  const { homeDir, folder, key, allowed, offerTerminal, onDispatchedEffect, services, list, add, held } = await start();
  expect(
    await services.call(sshGrant('listKeys'), null, {
      pluginId: 'ssh',
      installationId: 'installation',
      scopeKey: null,
      assertCurrent() {},
    }),
  ).toMatchObject({ value: { entries: [] } });
  key('work');
  key('home', 'phrase');
  // None of these may appear in the listing: names that SSH uses for other things, and an empty
  // file.
  for (const name of ['config', 'known_hosts.old', 'authorized_keys2', 'empty'])
    writeFileSync(path.join(folder, name), name === 'empty' ? '' : 'x');
  // 40,000 bytes lie above the key ceiling of 32 * 1024 = 32,768.
  writeFileSync(path.join(folder, 'large'), 'x'.repeat(40_000));
  // The link points at a good key, so it can only be left out for being a link.
  symlinkSync(path.join(folder, 'work'), path.join(folder, 'link'));
  writeFileSync(path.join(folder, 'twice'), 'x');
  // The second name lies outside `.ssh`, so `twice` has a link count of two although the folder
  // shows it once.
  linkSync(path.join(folder, 'twice'), path.join(homeDir, 'twin'));

  // `work` was made first, so this order shows that the listing sorts by name. Taking two entries
  // alone would not reveal a third, but one sorting before them would shift the names.
  const [home, work] = await list();
  expect([home!.displayName, work!.displayName]).toEqual(['home', 'work']);
  // The answer must not tell the plugin where the home folder is.
  expect(JSON.stringify([home, work])).not.toContain(homeDir);
  expect(services.requiresPermission(sshGrant('addKey'))).toBe(true);

  // A refusal comes before the SSH service is called, so the handle is not used up and the same
  // one works on the next line.
  allowed.mockResolvedValueOnce(false);
  expect(await add(work!.entryRef)).toMatchObject({ code: 'permission_declined' });
  expect(await add(work!.entryRef)).toMatchObject({ outcome: 'ok', value: { displayName: 'work' } });
  expect(held()).toContain('work');
  expect(onDispatchedEffect).toHaveBeenCalledExactlyOnceWith('ssh');
  // The successful add has spent the handle, although its minute is not over.
  expect(await add(work!.entryRef)).toMatchObject({ code: 'location_entry_stale' });

  // The agent cannot be given a key with a phrase unattended. The code goes back to the caller,
  // and the same call offers the terminal with the command that finishes the job.
  expect(await add(home!.entryRef)).toMatchObject({ code: 'interaction_required' });
  const launch = { command: 'ssh-add', args: [path.join(folder, 'home')], cwd: homeDir };
  expect(offerTerminal).toHaveBeenCalledExactlyOnceWith({}, launch);
  expect(held()).not.toContain('home');
});

test('a handle serves one file, for a minute', { timeout: 30_000 }, async () => {
  const { folder, key, clock, list, add } = await start();
  key('work');
  const [first] = await list();
  const [second] = await list();
  // The second listing replaced the handles of the first, though the file is unchanged.
  expect(await add(first!.entryRef)).toMatchObject({ code: 'location_entry_stale' });
  rmSync(path.join(folder, 'work'));
  // Same path, new file: the handle is bound to the file that was listed and not to its name.
  key('work', '');
  expect(await add(second!.entryRef)).toMatchObject({ code: 'location_entry_stale' });
  const [third] = await list();
  // Listed at 1000 and used at 61,000, exactly the lifetime of 60,000 later, so the limit itself
  // already counts as expired.
  clock.now += 60_000;
  expect(await add(third!.entryRef)).toMatchObject({ code: 'location_entry_stale' });
  // A malformed input throws, where a stale handle is answered with a code.
  await expect(add('work')).rejects.toThrow('requires a LocationEntryRef');
});

test('an agent that is not there, a file that is no key, and the end of the service are told apart', async () => {
  const homeDir = temporaryFolder();
  mkdirSync(path.join(homeDir, '.ssh'));
  writeFileSync(path.join(homeDir, '.ssh/a'), 'no key');
  const environment = await startAgent(homeDir);
  const serviceFor = (variables: NodeJS.ProcessEnv) =>
    new PluginSshAgentHostService({ homeDir, runSshAdd: createRunSshAdd(() => variables) });
  const context = { installationId: 'i', packageDigest: 'd', signal: new AbortController().signal };
  // Lists and adds with the same service, since handles belong to the service that gave them.
  // Listing needs no agent, so the missing socket shows only at the add.
  const codeOf = async (variables: NodeJS.ProcessEnv): Promise<unknown> => {
    const service = serviceFor(variables);
    const listed = (await service.call(sshGrant('listKeys'), null, context)) as unknown as {
      value: { entries: Entries };
    };
    return await service.call(sshGrant('addKey'), listed.value.entries[0]!.entryRef, context);
  };
  expect(await codeOf(environment)).toMatchObject({ code: 'ssh_key_invalid' });
  expect(await codeOf({ PATH: process.env['PATH'] })).toMatchObject({ code: 'ssh_agent_unavailable' });
  const service = serviceFor(environment);
  // `toBe` compares identity: a second call must answer the very same promise and not begin
  // another disposal.
  expect(service.dispose()).toBe(service.dispose());
  await expect(service.call(sshGrant('listKeys'), null, context)).rejects.toMatchObject({
    code: 'host_service_revoked',
  });
});
