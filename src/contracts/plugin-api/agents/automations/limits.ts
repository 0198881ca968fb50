const MIB = 1024 * 1024;

export const AGENT_AUTOMATION_LIMITS = Object.freeze({
  fileBytes: 128 * 1024,
  promptBytes: 64 * 1024,
  tools: 64,
  filesPerScope: 128,
  minWakeupSeconds: 60,
  maxWakeupSeconds: 30 * 24 * 60 * 60,
  reasonBytes: 1024,
  taskResultBytes: MIB,
  /** What a run hands to its destination. */
  outputBytes: MIB,
  /** Those that wait or run, in all projects; the finished ones share the room that they leave. */
  wakeups: 256,
  /** Runs that are remembered, of all projects. */
  history: 256,
  /** Of the destination, a file, an entry or a page. */
  referenceChars: 4096,
  /** What windows are asked to do for automations at one time. */
  invocations: 16,
});

/** Under this installation the host schedules them. No plugin has it: theirs are UUIDs. */
export const AGENT_AUTOMATION_INSTALLATION = 'agent-automations';

export const AGENT_AUTOMATION_SCHEDULE_POLICY = Object.freeze({ maxBytes: 128 });
