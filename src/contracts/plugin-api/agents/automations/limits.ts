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
});

export const AGENT_AUTOMATION_SCHEDULE_POLICY = Object.freeze({ maxBytes: 128 });
