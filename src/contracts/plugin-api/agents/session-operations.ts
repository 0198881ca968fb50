/** What the plugin that runs agents may ask of the host service "vorn.services.agent-sessions". */

/** Of sessions and their transcripts. */
export const AGENT_SESSION_OPERATIONS = Object.freeze([
  /** Which version of a tool is installed, and the runtime binding that an attempt with it must name. */
  'probe',
  'start',
  'resume',
  'input',
  'interrupt',
  'stop',
  /** The person's answer to a permission request of the tool. */
  'permission',
  /** The person's answer to a question, of the tool or of the host. */
  'answer',
  /** Asks the person a question of the host's own, and waits for the answer. */
  'ask',
  'queueAdd',
  'queueEdit',
  'stageImage',
  'markRead',
  /** One page of a session's events. */
  'read',
  /** The same of a session that is over, also when its task has gone on in a newer attempt. */
  'historyRead',
  'list',
  'recent',
  'search',
  'historyList',
] as const);
export type AgentSessionOperation = (typeof AGENT_SESSION_OPERATIONS)[number];

/** Of the changes that turns made, and of the copies of the project in which tasks work. */
export const AGENT_SESSION_REVIEW_OPERATIONS = Object.freeze([
  'fileSessions',
  'reviewList',
  'reviewRead',
  'reviewFile',
  'reviewElements',
  /** Accepts or rejects parts of a turn's changes. */
  'reviewHunks',
  'checkpointPreview',
  'checkpointRestore',
  'workstreamCreate',
  'workstreamAdopt',
  'workstreamAttachTask',
  'workstreamBindAttempt',
  'workstreamObserve',
  'workstreamReview',
  'workstreamDeliver',
  'workstreamReviewDiscard',
  'workstreamDiscard',
] as const);
export type AgentSessionReviewOperation = (typeof AGENT_SESSION_REVIEW_OPERATIONS)[number];
