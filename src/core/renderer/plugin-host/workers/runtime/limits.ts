import { PLUGIN_ACTIVATION_DEADLINES } from '#contracts/plugin-api/activation/limits.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';

export const DEFAULT_ACTIVATE_TIMEOUT_MS = PLUGIN_ACTIVATION_DEADLINES.activateMs;
/** The time that a person spends in the command's dialogs doesn't count. */
export const DEFAULT_COMMAND_TIMEOUT_MS = 60_000;
/** A model's answer may be part of it. */
export const DEFAULT_AGENT_CONTRIBUTION_TIMEOUT_MS = 120_000;
/** For a service call or callback whose caller names no deadline. */
export const DEFAULT_SERVICE_TIMEOUT_MS = 30_000;
/** One step: a worker that reports progress gets another. */
export const DEFAULT_DEACTIVATE_TIMEOUT_MS = 3000;
/** What the worker itself is told. */
export const MAX_DEACTIVATE_TOTAL_MS = PLUGIN_LANE_LIMITS.deactivateDeadlineMs;
/** As many as a lane keeps room for replies. */
export const MAX_PENDING_COMMANDS = PLUGIN_LANE_LIMITS.reserveSlots;

/** Ten a second: more than anyone reads, and too few to push other plugins' lines out at once. */
export const MAX_LOGS_PER_MINUTE = 600;
/** Of an error line, in its row of the environment journal. */
export const JOURNAL_LOG_LENGTH = 400;

export const COMPUTE_READY_TIMEOUT_MS = 15_000;
export const MAX_COMPUTE_STARTS_PER_MINUTE = 12;

/** A few screens of a resource's text. */
export const PLUGIN_RESOURCE_TEXT_WINDOW_LINES = 500;
