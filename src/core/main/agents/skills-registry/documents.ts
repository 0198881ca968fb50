/*
 * Describes the skills registry to the shared registry stores: its folder, its member, its limits
 * and the check each entry has to pass.
 */
import {
  isSkillsRegistrySkill,
  SKILLS_REGISTRY_POLICY,
  type SkillsRegistrySkill,
} from '#contracts/shared/agent-registries/skills.ts';
import { type RegistryKind } from '../registries/documents.ts';

export const SKILLS_REGISTRY: RegistryKind<SkillsRegistrySkill> = {
  folder: 'agent-skills-registry',
  projectRequired: 'skills_registry_project_required',
  member: 'skills',
  policy: SKILLS_REGISTRY_POLICY,
  maxEntries: SKILLS_REGISTRY_POLICY.skills,
  isEntry: isSkillsRegistrySkill,
};
