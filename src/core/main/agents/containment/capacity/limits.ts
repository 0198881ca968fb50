const MIB = 1024 * 1024;

export interface AgentWorkspaceCapacity {
  /** Generations that something may still write to. */
  readonly generationsPerOrigin: number;
  readonly generationsPerApplication: number;
  /** Of either, those that automations leave to the person. */
  readonly automationReserve: number;
  /** Applies that were cut short and wait for the person. A profile is one installation of a plugin. */
  readonly recoveryPerProfile: number;
  readonly recoveryPerApplication: number;
  readonly recoveryBytesPerProfile: number;
  readonly recoveryBytesPerApplication: number;
  /** What stays free on the volume. */
  readonly freeBytesReserve: number;
  readonly freeInodesReserve: number;
}

export const AGENT_WORKSPACE_CAPACITY: AgentWorkspaceCapacity = Object.freeze({
  generationsPerOrigin: 12,
  generationsPerApplication: 32,
  automationReserve: 4,
  recoveryPerProfile: 8,
  recoveryPerApplication: 16,
  recoveryBytesPerProfile: 8192 * MIB,
  recoveryBytesPerApplication: 16_384 * MIB,
  freeBytesReserve: 512 * MIB,
  freeInodesReserve: 10_000,
});

/** A copy is written as a tree, as images and as objects of its repository, and what an agent makes comes on top. */
export const COPIES_PER_SNAPSHOT = 3;
export const SNAPSHOT_BYTES_RESERVE = 64 * MIB;
export const SNAPSHOT_ENTRIES_RESERVE = 256;
