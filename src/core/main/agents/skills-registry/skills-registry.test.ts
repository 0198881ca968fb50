/*
 * Checks how a description is drawn from a skill's text, and how saved skills become files to
 * publish. The second test runs in one registry world: an owner captured for a page saves two
 * skills, and a config source then reads the registry's current state. Publications are asked for
 * under the generation inspected after both saves.
 */
import { expect, test } from 'vitest';
import { SAMPLE_SKILL } from '#contracts/shared/agent-registries/testing.ts';
import { PAGE, PRINCIPAL, registryWorld } from '../registries/testing.ts';
import { createSkillsRegistryComposition } from './composition.ts';
import { createSkillsRegistryConfigSource } from './config-source.ts';
import { skillsRegistryDescription } from './description.ts';

// A description in the front matter wins even when it is empty. Otherwise the first line that is
// neither blank nor a title counts, trimmed and cut to 300 characters. Two fences with nothing
// between them are not front matter, so the fence itself becomes the description.
test.each([
  ['---\ndescription: "One."\n---\nTwo.', 'One.'],
  ['---\r\nname: a\r\ndescription:\r\n\r\n  Next.\r\n---\r\n', 'Next.'],
  ['---\nname: a\ndescription:\n---\n# Title\n\nBody.', 'Body.'],
  ['---\ndescription: ""\n---\nBody.', ''],
  ['# Title\n\n  First line.  \nSecond.', 'First line.'],
  ['x'.repeat(400), 'x'.repeat(300)],
  ['---\n---\nBody.', '---'],
  ['# Only a title', ''],
])('a skill that begins %j is described by %j', (text, description) => {
  expect(skillsRegistryDescription(text)).toBe(description);
});

test('a skill is installed whole into the folder of an agent that it is meant for', async () => {
  const { ports, contexts, world } = registryWorld();
  const registry = createSkillsRegistryComposition(ports);
  const owner = registry.capture(PAGE, PRINCIPAL);
  const other = { ...SAMPLE_SKILL, id: 'other', name: 'other', targets: [] };
  const first = await owner.save('project', null, SAMPLE_SKILL);
  // Both skills go into the project scope, so the second save has to name the digest that the
  // first one answered.
  expect((await owner.save('project', first.digest, other)).ok).toBe(true);
  expect(owner.inspect().rows[0]).toMatchObject({ scope: 'project', description: 'Reads a change.' });
  expect(owner.read('project', 'review')).toEqual({ ok: true, skill: SAMPLE_SKILL });

  const policy = { mcpCoordinates: {}, skillsCoordinates: { 'tool.skills': 'claude' } } as const;
  const source = createSkillsRegistryConfigSource(() => registry.current(), policy);
  const { generation } = owner.inspect();
  const publish = (operationId: string, ...skillIds: string[]) =>
    contexts.run(PAGE, () =>
      source.publication!({
        generation,
        catalogCoordinate: 'tool.skills',
        operationId,
        params: { scope: 'project', skillIds },
      }),
    );
  // The id is given twice, yet its files and its prefix come out once.
  expect(publish('replace-owned', 'review', 'review')).toEqual({
    files: SAMPLE_SKILL.files.map(({ path, text }) => ({ path: `review/${path}`, text })),
    prefixes: ['review/'],
  });
  // A skill without targets can't be installed, and an unknown id can't be removed. The skill
  // without targets can still be removed, as the next line shows.
  expect([publish('replace-owned', 'other'), publish('remove-owned', 'gone')]).toEqual([null, null]);
  expect(publish('remove-owned', 'other')).toEqual({ files: [], prefixes: ['other/'] });
  // The owner was captured under the former plugin, so even the current digest no longer helps it.
  world.plugin = 'another';
  await expect(owner.remove('project', owner.inspect().documents[1]!.digest, 'review')).rejects.toThrow('stale');
});
