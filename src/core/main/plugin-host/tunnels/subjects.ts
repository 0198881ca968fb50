/** Whose a tunnel is. */

export interface TunnelSubject {
  readonly packageId: string;
  readonly installationId: string;
  readonly packageDigest: string;
  /** Counts the changes of the installed set. */
  readonly generation: number;
  readonly windowId: number;
  readonly principalId: string;
}

/** Who may use and stop it. Installing another plugin changes the generation, and leaves the owner the same. */
export function tunnelOwnerKey({ windowId, principalId, installationId }: TunnelSubject): string {
  return JSON.stringify([windowId, principalId, installationId]);
}

export function sameTunnelOwner(one: TunnelSubject, other: TunnelSubject): boolean {
  return tunnelOwnerKey(one) === tunnelOwnerKey(other);
}

/** On whose account it counts, in all windows together. */
export function tunnelAccountKey({ installationId }: TunnelSubject): string {
  return installationId;
}
export function sameTunnelAccount(one: TunnelSubject, other: TunnelSubject): boolean {
  return tunnelAccountKey(one) === tunnelAccountKey(other);
}
