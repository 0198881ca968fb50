import type { PluginManifestIssue } from '../manifest-issue.ts';
import { manifestContribution, type PluginManifestRecord } from '../manifest-reading.ts';
import type { PluginContributionKind } from '../manifest.ts';

export interface PluginManifestOptions {
  /** Whether a file that the manifest names exists in the package. Without it every file counts as there. */
  readonly entryExists?: ((entry: string) => boolean) | undefined;
  /** The running application's version. Without it "engines" is checked for its form alone. */
  readonly productVersion?: string | undefined;
}

/** What the rules of one validation share. */
export interface PluginManifestRuleContext extends PluginManifestOptions {
  /** Ids of panels, bar items and file handlers, which have one name space. Each rule adds those it has passed. */
  readonly chromeIds: Set<string>;
}

/** The rule of one block. A kind of contribution that no rule names is refused as unknown. */
export interface PluginManifestRule {
  /** The kinds under "contributes" that it checks whole. */
  readonly contributes?: readonly PluginContributionKind[];
  /** Asked for every manifest, also one without the block. The rules before it have passed; it must not throw. */
  issue(manifest: PluginManifestRecord, context: PluginManifestRuleContext): PluginManifestIssue | null;
}

type KindTest = (
  value: unknown,
  manifest: PluginManifestRecord,
  context: PluginManifestRuleContext,
) => PluginManifestIssue | null;

/** The rule of one kind under "contributes". */
export function ruleOf(kind: PluginContributionKind, test: KindTest): PluginManifestRule {
  return {
    contributes: [kind],
    issue: (manifest, context) => test(manifestContribution(manifest, kind), manifest, context),
  };
}
