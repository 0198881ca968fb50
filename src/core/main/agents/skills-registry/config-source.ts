/** Lets agents' own folders have the registry's skills, each in a folder of its own. */
import { isRegistryName, isRegistryScope } from '#contracts/shared/agent-registries/names.ts';
import type { SkillsRegistrySkill } from '#contracts/shared/agent-registries/skills.ts';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type {
  ConfigHostSourceProvider,
  ConfigSourceRequest,
  OwnedDirectoryPublication,
} from '../../plugin-host/config/catalog/contract.ts';
import { AGENT_REGISTRY_POLICY, type AgentRegistryPolicy } from '../../plugin-host/manager/agent-registry-policy.ts';
import type { SkillsRegistryOwner } from './owner.ts';

/**
 * Only reading is needed here, so the source cannot save or remove skills.
 */
type Owner = Pick<SkillsRegistryOwner, 'inspect' | 'read'>;

export function createSkillsRegistryConfigSource(
  current: () => Owner | null,
  policy: AgentRegistryPolicy = AGENT_REGISTRY_POLICY,
): ConfigHostSourceProvider {
  // Answers which files and folders an operation covers, or null as soon as one check fails. One
  // unknown skill therefore stops the whole publication, not just its own folder.
  function publication(request: ConfigSourceRequest): OwnedDirectoryPublication | null {
    const { generation, catalogCoordinate, operationId, params } = request;
    const { scope, skillIds } = params;
    const owner = current();
    const target = ownRow(policy.skillsCoordinates, catalogCoordinate);
    const isReplacing = operationId === 'replace-owned';
    if (!owner || !target || !isRegistryScope(scope) || !(isReplacing || operationId === 'remove-owned')) return null;
    if (!Array.isArray(skillIds) || !skillIds.every((id) => isRegistryName(id))) return null;
    // The request was made for an older or newer state of the registry, so its skills may have
    // changed.
    if (owner.inspect().generation !== generation) return null;
    const skills: SkillsRegistrySkill[] = [];
    // The set drops repeated ids, so no folder is published twice.
    for (const id of new Set(skillIds)) {
      const found = owner.read(scope, id);
      // Replacing needs a skill meant for this target. Removing does not, so a skill can still be
      // taken out after its targets changed.
      if (!found.ok || (isReplacing && !found.skill.targets.includes(target))) return null;
      skills.push(found.skill);
    }
    // Puts each file under its skill's name: `notes/a.md` of the skill `lint` becomes
    // `lint/notes/a.md`.
    const filesOf = ({ name, files }: SkillsRegistrySkill) =>
      files.map(({ path, text }) => ({ path: `${name}/${path}`, text }));
    // For a removal the prefixes stand without files, which names the folders but nothing to put
    // in them.
    return Object.freeze<OwnedDirectoryPublication>({
      files: isReplacing ? skills.flatMap(filesOf) : [],
      prefixes: skills.map(({ name }) => `${name}/`),
    });
  }
  const currentGeneration = (): string | null => current()?.inspect().generation ?? null;
  return Object.freeze<ConfigHostSourceProvider>({
    slotId: 'skills',
    sourceId: 'skills-registry',
    compatibility: 'skills-registry:folder:v1',
    currentGeneration,
    // The generation itself is the adapter's input; the files come from `publication`.
    materialize: ({ generation }) => (currentGeneration() === generation ? { adapterInput: generation } : null),
    publication,
  });
}
