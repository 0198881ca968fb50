/*
 * Drives the protected-configuration channels from a page's API through a test host. The first
 * test asks before and after a feature joins and so checks both the default answers and what a
 * collaborator receives. The second sends a document to the page and checks that a payload with an
 * extra field is dropped.
 */
import { expect, test, vi } from 'vitest';
import { mintPluginConfigProtectedDocumentIdentity } from '#contracts/plugin-api/views/ids.ts';
import { pluginConfigChannels } from '#contracts/shared/channels/plugins/config.ts';
import { apiOf, startTestHost } from '../../bootstrap/testing.ts';

const documentId = mintPluginConfigProtectedDocumentIdentity();

test('configurations are refused until a feature holds them, which then hears who asks', async () => {
  const { page, features } = await startTestHost();
  const api = apiOf(page);
  expect(await api.pluginConfigProtectedEdit(documentId, 0, '{}')).toEqual({ outcome: 'unavailable' });
  expect(await api.pluginConfigProtectedSave(documentId, 0)).toEqual({ outcome: 'unavailable' });
  expect(await api.pluginConfigProtectedClose(documentId, 0)).toEqual({ outcome: 'unavailable' });
  expect(await api.configRecoveryList()).toEqual([]);
  expect(await api.configRecoveryAction('installation', 'key', 'retry')).toBe('unavailable');

  const saves: unknown[] = [];
  // Joining replaces only the save handler, and from then on the same API calls reach it.
  features.join({
    provides: {
      async saveProtectedConfig(request, { allowInvalid }) {
        saves.push([request.page === page, request.documentId, request.expectedRevision, allowInvalid]);
        return { outcome: 'saved' };
      },
    },
  });
  await api.pluginConfigProtectedSave(documentId, 1, false);
  await api.pluginConfigProtectedSave(documentId, 2, true);
  // A text that isn't a minted identity is rejected before the handler, so the list below holds
  // two entries and not three.
  await expect(api.pluginConfigProtectedSave('tab-1', 2)).rejects.toBeDefined();
  expect(saves).toEqual([
    [true, documentId, 1, false],
    [true, documentId, 2, true],
  ]);
});

test('a malformed document never reaches the page', async () => {
  const { page } = await startTestHost();
  const opened = vi.fn();
  apiOf(page).onPluginConfigProtectedOpen(opened);
  const payload = { documentId, title: 'Agent', content: '{}' };
  const { name } = pluginConfigChannels.onPluginConfigProtectedOpen;
  page.send(name, { ...payload, path: '/home/me/.agent.json' });
  // The good payload goes second: once it has arrived, a delivered first one would show in the
  // calls too.
  page.send(name, payload);
  await vi.waitFor(() => expect(opened.mock.calls).toEqual([[payload]]));
});
