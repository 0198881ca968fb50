/*
 * Runs the controller against a fake plugin and checks what is sent to it and what the card shows.
 * `setUp` wires the two through a real slot, keeps the settings in a variable that a grant can
 * change, and collects the views. The tests then drive the public methods, swap the provider in
 * the middle of a request, or let fake time run out.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import type { TerminalBlock } from '../blocks/terminal-blocks.ts';
import { TerminalAssistantController } from './assistant-controller.ts';
import { TerminalAssistantSlot } from './assistant-slot.ts';
import type { HintView } from './contract.ts';

/**
 * Four characters taken nine times make 36 after the prefix, the shape of a token that redaction
 * must catch.
 */
const SECRET = `ghp_${'a1B2'.repeat(9)}`;
const location = { handle: 'h', generation: 1, scheme: 'file', displayAuthority: '', displayPath: '/work/sub' };
const failed: TerminalBlock = {
  id: 1,
  command: 'make',
  cwd: '/work/sub',
  location,
  exitCode: 2,
  startedAt: 0,
  finishedAt: 1,
};

function setUp(changed: Partial<SettingsSnapshot> = {}) {
  setLanguage('en');
  let settings = { ...DEFAULT_SETTINGS, ...changed };
  const shown: HintView[] = [];
  // One mock serves all four plugin calls, so its call list holds everything that was sent,
  // whichever method sent it.
  const call = vi.fn(async (..._args: unknown[]): Promise<unknown> => ({ explanation: 'Because.' }));
  const confirmAgentRun = vi.fn(async () => 'always' as const);
  const terminalAssistants = new TerminalAssistantSlot();
  // Filling the slot again with a higher generation acts as a restart of the same plugin and
  // notifies the controller.
  const provide = (providerGeneration: number, capabilities = ['read-files']): void => {
    const handOffProfile = { version: 1, title: 'Helper', capabilities };
    const assistant = { explainFailure: call, commandFromText: call, handOff: call, followUp: call, handOffProfile };
    terminalAssistants.fill({
      select: () => ({ pluginId: 'p', providerGeneration, assistant }),
      onDidChange: () => () => {},
    });
  };
  provide(1);
  const controller = new TerminalAssistantController({
    assistance: {
      terminalAssistants,
      confirmAgentRun,
      workspaceFolders: () => ['/work'],
      // The controller reads settings through a function, so the grant stored here counts from the
      // next hand-off on.
      allowAlways(grant) {
        settings = { ...settings, terminalAgentAutoRun: true, terminalAgentAutoRunGrants: [grant] };
      },
    },
    settings: () => settings,
    trusted: () => true,
    outputText: () => `refused ${SECRET}`,
    platform: () => 'linux',
    shell: () => 'bash',
    cwd: () => '/work/sub',
    knownCommands: () => [],
    showHint: (view) => shown.push(view),
  });
  onTestFinished(() => controller.dispose());
  // The order matters at the end: a follow-up needs the conversation that the hand-off opened, and
  // would otherwise send nothing.
  const askEverything = async (): Promise<string> => {
    await controller.ask(failed);
    await controller.askIntent(`use ${SECRET}`);
    await controller.handOff(failed);
    await controller.followUp(`and ${SECRET}?`);
    return JSON.stringify(call.mock.calls);
  };
  return { controller, call, confirmAgentRun, provide, askEverything, lastText: () => shown.at(-1)?.text };
}

it.each([
  [true, 'ask'],
  [true, 'never'],
  [false, 'always'],
] as const)('sends no secret, and output and folder only if allowed: %s, %s', async (terminalAiSendsOutput, choice) => {
  const { call, askEverything } = setUp({ terminalAiSendsOutput, 'ai.runtimeContext': choice });
  const sent = await askEverything();
  expect(call).toHaveBeenCalledTimes(4);
  expect(sent).not.toContain(SECRET);
  // Any one of output, folder, shell or platform makes the pattern match. Only the first row
  // allows them; in the other two a single leak fails the test.
  expect(/refused|\/work|bash|linux/.test(sent)).toBe(terminalAiSendsOutput && choice !== 'never');
});

it.each([{ terminalAi: 'off' }, { terminalHistoryMode: 'session' }] as const)(
  'asks nobody with %o',
  async (changed) => {
    // An empty list of calls, so no method reached the plugin.
    expect(await setUp(changed).askEverything()).toBe('[]');
  },
);

it('keeps a grant for one set of capabilities in one folder', async () => {
  const { controller, confirmAgentRun, provide } = setUp();
  await controller.handOff(failed);
  await controller.handOff(failed);
  expect(confirmAgentRun).toHaveBeenCalledTimes(1);
  // `/workshop` begins with `/work` but does not lie in it, so comparing bare prefixes would
  // wrongly skip this question.
  await controller.handOff({ ...failed, cwd: '/workshop' });
  provide(2, ['read-files', 'network']);
  await controller.handOff(failed);
  // One question for the first run, one for the other folder and one for the wider capabilities.
  expect(confirmAgentRun).toHaveBeenCalledTimes(3);
});

it('drops the answer of a plugin that was reloaded meanwhile', async () => {
  const { controller, provide, lastText } = setUp();
  // Runs up to the plugin call before it returns, so the reload below meets an open request.
  const asking = controller.ask(failed);
  provide(2);
  await asking;
  expect(lastText()).not.toContain('Because.');
});

it('ends a follow-up that the agent never answers', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { controller, call, lastText } = setUp();
  await controller.handOff(failed);
  // Set only after the hand-off, which needs a real answer to open the conversation.
  call.mockReturnValue(new Promise(() => {}));
  const asking = controller.followUp('Why?');
  await vi.advanceTimersByTimeAsync(TERMINAL_POLICY.timeouts.assistantAgentMs);
  await asking;
  expect(lastText()).toContain('did not answer in time');
});

it.each(['ask', 'askIntent'] as const)('does not wait for ever for an answer to `%s`', async (question) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { controller, call, lastText } = setUp();
  call.mockReturnValue(new Promise(() => {}));
  const asking = question === 'ask' ? controller.ask(failed) : controller.askIntent('list files');
  await vi.advanceTimersByTimeAsync(TERMINAL_POLICY.timeouts.assistantRouterMs);
  await asking;
  expect(lastText()).toContain('did not answer in time');
  // Both calls take the signal as their second argument; the time limit must abort it, not just
  // stop waiting.
  expect(call.mock.calls[0]?.[1]).toMatchObject({ aborted: true });
});
