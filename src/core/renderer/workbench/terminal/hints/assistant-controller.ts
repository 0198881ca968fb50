/*
 * Turns failed commands and a person's words into views for the hint card. `explain` tries local
 * rules before it turns to an assistant; the asking methods select a provider, register a request,
 * prepare what may be sent and let `#complete` clean the answer. `#request` holds the one open
 * request, and a result counts only while that same object is still there. A hand-off opens
 * `#conversation`, which follow-ups replace with longer ones. Settings and providers can change
 * during a wait, so they are read again afterwards where they matter.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { LOCAL_SCHEME } from '#contracts/shared/terminal/locations.ts';
import type { PlatformId } from '#core/shared/platform/workspace-path.ts';
import {
  buildFailureRequest,
  buildTerminalAgentRunPlan,
  sanitizeTerminalAgentRunProfile,
  sanitizeTerminalFollowUp,
  sanitizeTerminalSuggestion,
  type TerminalAgentRunPlan,
  terminalAgentRunGrant,
  type TerminalSuggestion,
  workspaceFolderOf,
} from '#core/shared/terminal/assistant.ts';
import { diagnose } from '#core/shared/terminal/diagnosis/diagnose.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import { redact } from '#core/shared/terminal/redaction.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { TerminalBlock } from '../blocks/terminal-blocks.ts';
import type { TerminalSettings } from '../contract.ts';
import {
  addTurn,
  type Conversation,
  conversationMarkdown,
  runAgentBounded,
  TerminalAssistantTimeoutError,
} from './agent-conversation.ts';
import type { AssistantPurpose, AssistantSelection, HintView, TerminalAssistance } from './contract.ts';

export interface AssistantControllerPorts {
  readonly assistance: TerminalAssistance | undefined;
  /**
   * A function, like most ports here, so that a step after a wait sees the current value and not
   * the one from construction.
   */
  readonly settings: () => TerminalSettings;
  /** Whether the shell tells its commands over a channel on which it has proved itself. */
  readonly trusted: () => boolean;
  readonly outputText: (blockId: number) => string;
  readonly platform: () => PlatformId;
  readonly shell: () => string;
  readonly cwd: () => string;
  readonly knownCommands: (cwd: string) => readonly string[];
  readonly showHint: (view: HintView) => void;
  readonly reportDiagnosis?: (adapterId: string, key: string, hasProposal: boolean) => void;
}

/**
 * `blockedBy` names a reason that rules out all three purposes at once. Without it, a false flag
 * means that no provider was selected or that the block does not qualify.
 */
export interface Availability extends Readonly<Record<AssistantPurpose, boolean>> {
  readonly blockedBy?: 'settings' | 'privacy' | 'control';
}

/**
 * The id alone would not tell a restarted plugin from the one that was asked; the generation does.
 */
type Provider = Pick<AssistantSelection, 'pluginId' | 'providerGeneration'>;

/**
 * Compared by identity, so two requests with the same provider and purpose remain distinct.
 */
interface Request extends Provider {
  readonly purpose: AssistantPurpose;
  readonly controller: AbortController;
}

/** An answer, or the words for the lack of one. */
interface Outcome extends TerminalSuggestion {
  /**
   * False for errors, time limits and unusable replies. A hand-off then opens no conversation, and
   * no note on redactions is added.
   */
  readonly isAnswer: boolean;
}

/**
 * An exit code of null counts as no failure, and so does an empty command line with a code such as
 * 130.
 */
const hasFailed = ({ command, exitCode }: TerminalBlock): boolean =>
  command.trim() !== '' && exitCode !== null && exitCode !== 0;

/**
 * With no other provider the first comparison is already false, so the generation is never read
 * from undefined.
 */
const isSameProvider = (one: Provider, other: Provider | undefined): boolean =>
  one.pluginId === other?.pluginId && one.providerGeneration === other.providerGeneration;

/** Explains a pane's failures, by rules first, and asks assistants as far as the person allows. One request at a time. */
export class TerminalAssistantController {
  readonly #ports: AssistantControllerPorts;
  readonly #unsubscribe: (() => void) | undefined;
  #request: Request | undefined;
  #conversation: Conversation | undefined;

  constructor(ports: AssistantControllerPorts) {
    this.#ports = ports;
    this.#unsubscribe = ports.assistance?.terminalAssistants.onDidChange(() => {
      const request = this.#request;
      // Changes elsewhere in the registry leave the request alone; it ends only if its purpose now
      // selects another provider or none.
      if (!request || isSameProvider(request, this.#assistant(request.purpose))) return;
      // Cancelling comes before the message, so the aborted call finds its request gone and cannot
      // write over it.
      this.cancel();
      this.#say(t('terminal.hintAgentGone'));
    });
  }

  /**
   * Without a block only `intent` can be true. A failed block must also be one that may be
   * persisted, where a missing policy counts as `persist`, and a hand-off needs a local location
   * besides.
   */
  availability(block?: TerminalBlock): Availability {
    const blockedBy = this.#blockedBy();
    if (blockedBy) return { intent: false, explain: false, handOff: false, blockedBy };
    const failed = block !== undefined && hasFailed(block) && (block.commandConsumerPolicy ?? 'persist') === 'persist';
    return {
      intent: this.#assistant('intent') !== undefined,
      explain: failed && this.#assistant('explain') !== undefined,
      handOff: failed && block.location?.scheme === LOCAL_SCHEME && this.#assistant('handOff') !== undefined,
    };
  }

  /**
   * A `display-only` block gets no hint at all. Other policies than `persist` still get the rules,
   * while `availability` keeps them from assistants.
   */
  explain(block: TerminalBlock): void {
    if (block.commandConsumerPolicy === 'display-only' || !hasFailed(block)) return;
    const { settings, outputText, platform, shell, knownCommands, showHint, reportDiagnosis } = this.#ports;
    const actions = this.#retryActions(block);
    const hint = diagnose({
      command: block.command,
      exitCode: block.exitCode,
      output: outputText(block.id),
      platform: platform(),
      shell: shell(),
      known: settings().terminalHistoryMode === 'off' ? [] : knownCommands(block.cwd),
    });
    // A rule that matches wins even when `terminalAi` is `auto`: nothing is sent, and the card
    // merely offers to ask.
    if (hint) {
      const { adapterId, key, vars, proposal } = hint;
      reportDiagnosis?.(adapterId, key, proposal !== undefined);
      showHint({ source: 'rule', text: t(`terminal.diagnose.${key}`, vars), proposal, ...actions });
    } else if (actions.canAsk && settings().terminalAi === 'auto') {
      // Not awaited, since a failing call is turned into words for the card inside `#complete`.
      void this.ask(block);
    } else if (actions.canAsk || actions.canHandOff) {
      showHint({ source: 'rule', text: '', ...actions });
    }
  }

  /**
   * Returns silently when the block does not qualify, because the card offers this action only
   * where `availability` allows it.
   */
  async ask(block: TerminalBlock): Promise<void> {
    const selection = this.#assistant('explain');
    if (!selection || !this.availability(block).explain) return;
    const request = this.#beginRequest(selection, 'explain');
    const { failure, redactions } = this.#failureOf(block, this.#sendsOutput);
    this.#say(t('terminal.hintAsking'), { pending: true });
    const outcome = await this.#answerTo(request, (signal) => selection.assistant.explainFailure?.(failure, signal));
    if (!outcome) return;
    // The actions are worked out again here, as settings, folder or provider may have changed
    // during the wait.
    this.#say(withRedactions(outcome, redactions), { proposal: outcome.proposal, ...this.#retryActions(block) });
  }

  /** Asks for the command that some words describe. */
  async askIntent(words: string): Promise<void> {
    const { settings, trusted, cwd, shell, platform } = this.#ports;
    const { terminalHistoryMode, terminalAi } = settings();
    // Unlike in `ask`, obstacles are told one by one, because a person has typed words and waits
    // for a reaction.
    if (terminalHistoryMode !== 'persist') return this.#say(t('terminal.hintAiPrivate'));
    if (!trusted()) return this.#say(t('terminal.hintAiNeedsControl'));
    const selection = terminalAi === 'off' ? undefined : this.#assistant('intent');
    if (!selection?.assistant.commandFromText) return this.#say(t('terminal.hintNoAssistant'));
    // Redaction comes before the cut. The other way round, a secret that crosses the limit would
    // leave a fragment that may no longer be recognised.
    const redacted = redact(words.trim(), { typed: true });
    const text = redacted.text.slice(0, TERMINAL_POLICY.assistant.intentChars);
    if (text === '') return;
    const request = this.#beginRequest(selection, 'intent');
    // Without consent the fields stay but are empty, so the plugin gets the same shape with only
    // the words in it.
    const intent = this.#sendsOutput
      ? { text, cwd: cwd(), shell: shell(), platform: platform() }
      : { text, cwd: '', shell: '', platform: '' };
    this.#say(t('terminal.hintAsking'), { pending: true });
    const outcome = await this.#answerTo(request, (signal) => selection.assistant.commandFromText?.(intent, signal));
    if (outcome) this.#say(withRedactions(outcome, redacted.count), { proposal: outcome.proposal });
  }

  /** Gives a failure to an agent, once the person has agreed to what that may do. */
  async handOff(block: TerminalBlock): Promise<void> {
    const selection = this.#assistant('handOff');
    const { command, cwd, location } = block;
    if (!selection || !location || !this.availability(block).handOff) return;
    const { pluginId, providerGeneration, assistant } = selection;
    // The profile comes from the plugin as `unknown`, so only its sanitised form is shown to the
    // person or used in the plan.
    const profile = sanitizeTerminalAgentRunProfile(assistant.handOffProfile);
    if (!profile || !assistant.handOff) return this.#say(t('terminal.hintAgentGone'));
    // Kept from before the question, as this is the value that the person sees in the plan and
    // agrees to.
    const sendsOutput = this.#sendsOutput;
    const place = { locationHandle: location.handle, locationGeneration: location.generation };
    const run = { pluginId, providerGeneration, profile, ...place, sendsOutput };
    // Registered before the person is asked, so a newer request or a provider change also
    // overtakes a question that is still open.
    const request = this.#beginRequest(selection, 'handOff');
    // The person judges the command and folder as they are; the agent later gets a plan built from
    // the prepared failure.
    const isAllowed = await this.#confirm(buildTerminalAgentRunPlan({ ...run, command, cwd }), request);
    // Must come before the `cancel` below, which would otherwise abort the newer request that took
    // this one's place.
    if (this.#request !== request) return;
    // An agreement does not outlive its conditions: assistants may have been turned off or the
    // provider lost while the question was open.
    if (!isAllowed || !this.availability(block).handOff) return this.cancel();

    // Both the agreed and the current value must allow output. If it was off in the plan and
    // turned on meanwhile, true and false still give false.
    const { failure, redactions } = this.#failureOf(block, sendsOutput && this.#sendsOutput);
    const plan = buildTerminalAgentRunPlan({ ...run, command: failure.command, cwd: failure.cwd });
    this.#say(t('terminal.hintAgentWorking', { agent: profile.title }), { pending: true });
    const outcome = await this.#complete(request, (signal) =>
      runAgentBounded(signal, async (bounded) => await assistant.handOff?.(failure, plan, bounded)),
    );
    if (!outcome) return;
    if (!outcome.isAnswer) return this.#say(outcome.explanation, this.#retryActions(block));
    const opened = { pluginId, providerGeneration, failure, turns: [], dropped: 0 };
    // The note on redactions becomes part of the turn's text, so it stays on the card when later
    // turns follow.
    this.#showConversation(addTurn(opened, 'agent', withRedactions(outcome, redactions)), outcome);
  }

  async followUp(question: string): Promise<void> {
    const before = this.#conversation;
    if (!before) return;
    const selection = this.#blockedBy() ? undefined : this.#assistant('handOff');
    // Only the provider that opened the conversation may continue it; a restarted plugin has
    // another generation and is refused.
    if (!selection?.assistant.followUp || !isSameProvider(before, selection)) {
      // Forgotten for good, so the next follow-up returns at once without a message.
      this.#conversation = undefined;
      return this.#say(t('terminal.hintAgentGone'));
    }
    // The person may have stopped sharing output since.
    const failure = this.#sendsOutput
      ? before.failure
      : buildFailureRequest({ ...before.failure, includeOutput: false }).failure;
    // The history ends before the new question, which travels in its own field and is thus not
    // sent twice.
    const followUp = sanitizeTerminalFollowUp({ failure, history: before.turns, question });
    // An unusable question ends here, before `#beginRequest`, and so does not cancel a request
    // that is still running.
    if (!followUp) return;
    // Takes the sanitised question, so the card and later histories hold what was really sent.
    const asked = addTurn(before, 'person', followUp.question);
    const request = this.#beginRequest(selection, 'handOff');
    this.#showConversation(asked);
    const outcome = await this.#complete(request, (signal) =>
      runAgentBounded(signal, async (bounded) => await selection.assistant.followUp?.(followUp, bounded)),
    );
    // A failure or time limit is also added as the agent's turn, so the conversation goes on and
    // the person can ask again. After a cancel the question stays without an answer.
    if (outcome) this.#showConversation(addTurn(asked, 'agent', outcome.explanation), outcome);
  }

  /**
   * Clears the field before the abort, so code that runs on the signal already finds no open
   * request. It shows nothing and does no harm when none is open.
   */
  cancel(): void {
    const request = this.#request;
    this.#request = undefined;
    request?.controller.abort();
  }

  /**
   * A call that is still out is aborted, and its late result fails the identity check in
   * `#complete`.
   */
  dispose(): void {
    this.cancel();
    this.#unsubscribe?.();
  }

  /** Output is what programs show, which a project may keep from every agent. */
  get #sendsOutput(): boolean {
    // Both settings have to agree; of the context choices only `never` forbids, so `ask` and
    // `always` pass alike.
    const { terminalAiSendsOutput, 'ai.runtimeContext': runtimeContext } = this.#ports.settings();
    return terminalAiSendsOutput && runtimeContext !== 'never';
  }

  /**
   * The first reason wins: with assistants off and a history that is not persisted, the answer is
   * `settings`, not `privacy`.
   */
  #blockedBy(): Availability['blockedBy'] {
    const { terminalAi, terminalHistoryMode } = this.#ports.settings();
    if (terminalAi === 'off') return 'settings';
    if (terminalHistoryMode !== 'persist') return 'privacy';
    return this.#ports.trusted() ? undefined : 'control';
  }

  /**
   * Selects anew for the shell's current folder at each call, so a change of folder can lead to
   * another provider between two steps.
   */
  #assistant(purpose: AssistantPurpose): AssistantSelection | undefined {
    return this.#ports.assistance?.terminalAssistants.select(purpose, this.#ports.cwd());
  }

  #retryActions(block: TerminalBlock): { readonly canAsk: boolean; readonly canHandOff: boolean } {
    const { explain, handOff } = this.availability(block);
    return { canAsk: explain, canHandOff: handOff };
  }

  /**
   * Output, folder, shell and platform are always handed to the builder; `includeOutput` decides
   * there whether they go into the request.
   */
  #failureOf({ id, command, exitCode, cwd, location }: TerminalBlock, includeOutput: boolean) {
    const { outputText, shell, platform } = this.#ports;
    const context = { command, exitCode, output: outputText(id), cwd, shell: shell(), platform: platform() };
    return buildFailureRequest({ ...context, location, includeOutput });
  }

  /** Outside the window's folders the person is asked every time. */
  async #confirm(plan: TerminalAgentRunPlan, request: Request): Promise<boolean> {
    const { assistance, settings, platform } = this.#ports;
    if (!assistance) return false;
    const workspaceFolders = assistance.workspaceFolders();
    const folder = workspaceFolderOf({ cwd: plan.cwd, platform: platform(), workspaceFolders });
    // No folder means no grant, so no stored permission can match and an `always` is good for this
    // run only.
    const grant = folder === undefined ? undefined : terminalAgentRunGrant(plan, folder);
    const { terminalAgentAutoRun, terminalAgentAutoRunGrants } = settings();
    if (grant !== undefined && terminalAgentAutoRun && terminalAgentAutoRunGrants.includes(grant)) return true;
    const answer = await assistance.confirmAgentRun(plan);
    // An `always` that arrives after the request was cancelled or replaced must not leave a
    // lasting permission behind.
    if (answer === 'always' && grant !== undefined && this.#request === request) assistance.allowAlways(grant);
    return answer !== 'cancel';
  }

  /**
   * The earlier request is aborted before the field is overwritten, as nothing could reach its
   * controller afterwards.
   */
  #beginRequest({ pluginId, providerGeneration }: Provider, purpose: AssistantPurpose): Request {
    this.cancel();
    this.#request = { pluginId, providerGeneration, purpose, controller: new AbortController() };
    return this.#request;
  }

  /** For a question that a person waits for; an agent's run takes longer. */
  #answerTo(request: Request, ask: (signal: AbortSignal) => unknown): Promise<Outcome | undefined> {
    const { assistantRouterMs } = TERMINAL_POLICY.timeouts;
    return this.#complete(request, (signal) =>
      runAgentBounded(signal, async (bounded) => await ask(bounded), assistantRouterMs),
    );
  }

  /** Nothing for a request that was cancelled or superseded meanwhile. */
  async #complete(request: Request, call: (signal: AbortSignal) => unknown): Promise<Outcome | undefined> {
    let outcome: Outcome;
    try {
      const suggestion = sanitizeTerminalSuggestion(await call(request.controller.signal));
      // The order of the spreads matters: a valid suggestion replaces the default text, while
      // spreading undefined adds nothing and leaves it.
      outcome = { explanation: t('terminal.hintNothing'), ...suggestion, isAnswer: suggestion !== undefined };
    } catch (error) {
      // Errors become an outcome instead of being thrown, so callers have just two cases: an
      // outcome to show, or undefined to ignore.
      outcome = { explanation: wordsFor(error), isAnswer: false };
    }
    // Stands after both branches, since a cancelled call usually ends in the catch and its abort
    // reason must not reach the card.
    if (this.#request !== request) return undefined;
    // Once cleared, a later change of provider no longer counts as the loss of an agent at work.
    this.#request = undefined;
    return outcome;
  }

  /** Without an outcome the agent's turn is still to come. */
  #showConversation(conversation: Conversation, outcome?: Outcome): void {
    const pending = outcome === undefined;
    // Stored even while pending, so a question that is later cancelled remains part of the
    // conversation.
    this.#conversation = conversation;
    const text = conversationMarkdown(conversation, pending);
    this.#say(text, { markdown: true, canFollowUp: true, pending, proposal: outcome?.proposal });
  }

  #say(text: string, view: Partial<HintView> = {}): void {
    // The view is spread last, so a caller's fields win over the defaults.
    this.#ports.showHint({ source: 'assistant', text, ...view });
  }
}

function wordsFor(error: unknown): string {
  if (error instanceof TerminalAssistantTimeoutError) return t('terminal.hintAgentTimedOut');
  // An error's text can have any length, so it is cut to what the card takes for an answer.
  const message = failureText(error);
  return t('terminal.hintFailed', { error: message.slice(0, TERMINAL_POLICY.assistant.cardAnswerChars) });
}

/**
 * With a count of 2 the note follows on a line of its own; with 0, or when there was no answer,
 * the text stays as it is.
 */
function withRedactions({ explanation, isAnswer }: Outcome, count: number): string {
  return isAnswer && count > 0
    ? `${explanation}\n${t('terminal.hintRedacted', { count: String(count) })}`
    : explanation;
}
