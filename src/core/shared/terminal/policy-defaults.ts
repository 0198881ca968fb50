/** What the assistant's own settings and the terminal's policy must agree on. */
export const TERMINAL_ASSISTANT_DEFAULTS = Object.freeze({
  providerExplanationChars: 600,
  cardAnswerChars: 1200,
  completionTokens: 400,
  assistantRouterMs: 30_000,
});

/**
 * Every limit, time-out, pace and weight of the terminal. Units and Chars count UTF-16 units, Bytes
 * UTF-8 bytes, Cells columns, and times are milliseconds.
 */
export const TERMINAL_POLICY_DEFAULTS = {
  version: 1 as number,
  /** Command blocks that a terminal keeps. */
  blocks: { retained: 500 },
  /** What is remembered of each command's output. */
  journal: {
    rawTailBytes: 65_536,
    textUnits: 262_144,
    /** Cells of one line; beyond them a line is no text that a person reads. */
    currentLineCells: 16_384,
    runs: 500,
    /** Weight of all finished commands of a session: the bytes of raw output and twice the units of text. */
    sessionTextUnits: 8_388_608,
    escapeSequenceUnits: 512,
    decodeChunkUnits: 16_384,
  },
  history: {
    entries: 5000,
    storedRuns: 50_000,
    suggestions: 50,
    commandChars: 4096,
    cwdChars: 4096,
    importEntries: 2000,
    importBytesPerSource: 1_048_576,
    legacyBytes: 67_108_864,
    busyTimeoutMs: 5000,
    externalPollMs: 1000,
    ranking: { recencyHalfLifeDays: 1, directoryMultiplier: 2, failedMultiplier: 0.5 },
  },
  links: { logicalRows: 64, textUnits: 16_384, cacheEntries: 2000, maxExtensionChars: 8 },
  timeouts: {
    /** The first start of Windows PowerShell with its line editor takes longer than 3 seconds. */
    controlHandshakeMs: 10_000,
    controlBarrierMs: 3000,
    renderFlushMs: 100,
    assistantRouterMs: TERMINAL_ASSISTANT_DEFAULTS.assistantRouterMs,
    assistantAgentMs: 120_000,
  },
  stream: {
    ptyFlushIntervalMs: 6,
    ptyInputChunkBytes: 512,
    /** At 3 ms, programs that decode each read by itself were seen to get halves of characters. */
    ptyInputPaceMs: 5,
  },
  rendering: { hardContextCap: 8, recoveryBaseMs: 1000, recoveryMaxMs: 30_000, backoffExponentCap: 5 },
  assistant: {
    outputContextChars: 2000,
    providerExplanationChars: TERMINAL_ASSISTANT_DEFAULTS.providerExplanationChars,
    cardAnswerChars: TERMINAL_ASSISTANT_DEFAULTS.cardAnswerChars,
    commandChars: 4096,
    priorityMin: -1000,
    priorityMax: 1000,
    completionTokens: TERMINAL_ASSISTANT_DEFAULTS.completionTokens,
    intentChars: 2000,
    followUpTurns: 12,
    cardTurns: 24,
  },
  diagnosis: {
    adapterVersion: 'terminal-diagnosis-v1',
    editDistanceCap: 3,
    shortWordChars: 4,
    shortWordEdits: 1,
    longWordEdits: 2,
  },
};

export interface PolicyBound {
  readonly min: number;
  readonly max: number;
  readonly integer: boolean;
}

const whole = (min: number, max: number): PolicyBound => ({ min, max, integer: true });
const number = (min: number, max: number): PolicyBound => ({ min, max, integer: false });
const MINUTE_MS = 60_000;

/** What each value may be changed to; the order is that of the problems told. */
export const TERMINAL_POLICY_BOUNDS: Readonly<Record<string, PolicyBound>> = {
  'blocks.retained': whole(1, 10_000),
  'journal.rawTailBytes': whole(1, 16_777_216),
  'journal.textUnits': whole(1, 16_777_216),
  'journal.currentLineCells': whole(8, 262_144),
  'journal.runs': whole(1, 10_000),
  'journal.sessionTextUnits': whole(1, 268_435_456),
  'journal.escapeSequenceUnits': whole(16, 65_536),
  'journal.decodeChunkUnits': whole(2, 1_048_576),
  'history.entries': whole(1, 100_000),
  'history.storedRuns': whole(1, 1_000_000),
  'history.suggestions': whole(1, 1000),
  'history.commandChars': whole(1, 32_768),
  'history.cwdChars': whole(1, 32_768),
  'history.importEntries': whole(0, 100_000),
  'history.importBytesPerSource': whole(0, 67_108_864),
  'history.legacyBytes': whole(0, 268_435_456),
  'history.busyTimeoutMs': whole(0, MINUTE_MS),
  'history.externalPollMs': whole(100, 10 * MINUTE_MS),
  'history.ranking.recencyHalfLifeDays': number(0.01, 3650),
  'history.ranking.directoryMultiplier': number(0, 1000),
  'history.ranking.failedMultiplier': number(0, 1000),
  'links.logicalRows': whole(1, 1000),
  'links.textUnits': whole(1, 1_048_576),
  'links.cacheEntries': whole(1, 100_000),
  'links.maxExtensionChars': whole(1, 64),
  'timeouts.controlHandshakeMs': whole(100, 10 * MINUTE_MS),
  'timeouts.controlBarrierMs': whole(100, 10 * MINUTE_MS),
  'timeouts.renderFlushMs': whole(1, 10_000),
  'timeouts.assistantRouterMs': whole(100, 60 * MINUTE_MS),
  'timeouts.assistantAgentMs': whole(100, 60 * MINUTE_MS),
  'stream.ptyFlushIntervalMs': whole(1, 1000),
  'stream.ptyInputChunkBytes': whole(4, 65_536),
  'stream.ptyInputPaceMs': whole(0, 1000),
  'rendering.hardContextCap': whole(0, 16),
  'rendering.recoveryBaseMs': whole(1, 10 * MINUTE_MS),
  'rendering.recoveryMaxMs': whole(1, 60 * MINUTE_MS),
  'rendering.backoffExponentCap': whole(0, 30),
  'assistant.outputContextChars': whole(0, 1_048_576),
  'assistant.providerExplanationChars': whole(1, 65_536),
  'assistant.cardAnswerChars': whole(1, 65_536),
  'assistant.commandChars': whole(1, 32_768),
  'assistant.priorityMin': whole(-1_000_000, 1_000_000),
  'assistant.priorityMax': whole(-1_000_000, 1_000_000),
  'assistant.completionTokens': whole(1, 1_000_000),
  'assistant.intentChars': whole(1, 65_536),
  'assistant.followUpTurns': whole(0, 1000),
  'assistant.cardTurns': whole(1, 1000),
  'diagnosis.editDistanceCap': whole(1, 16),
  'diagnosis.shortWordChars': whole(1, 64),
  'diagnosis.shortWordEdits': whole(0, 16),
  'diagnosis.longWordEdits': whole(0, 16),
};
