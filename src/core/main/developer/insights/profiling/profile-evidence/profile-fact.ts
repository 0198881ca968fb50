/*
 * Parses the bytes of a profile and reduces its samples to a fact that carries the origin passed
 * in with them. Nothing here checks that origin against the bytes, so the caller must have paired
 * them.
 */
import type { PerformanceProfileFact, ProfileFactOrigin } from '#contracts/shared/developer/profiling/evidence.ts';
import { parseProfile } from '#core/shared/developer/insights/profile-parser/parse-profile.ts';
import { performanceProfileFact } from '#core/shared/developer/insights/profile-presentation.ts';
import type { ProfileArtifact } from '../contract.ts';

export interface ProfileFactTask extends ProfileArtifact {
  readonly origin: ProfileFactOrigin;
}

/** Takes seconds for a large profile: the host has a worker do it. */
export async function profileFactOf({ path, bytes, origin }: ProfileFactTask): Promise<PerformanceProfileFact> {
  const document = await parseProfile(path, bytes);
  // Other kinds of document parse without error, so they have to be refused here.
  if (document.kind !== 'samples') throw new Error('A sampled profile is required for the performance baseline');
  return performanceProfileFact(document, origin);
}
