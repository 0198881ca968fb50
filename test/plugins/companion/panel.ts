/** The sample's panel, as the person uses it. */
import { expect } from 'vitest';
import type { Application } from '../../driver/application.ts';
import { openPanel } from '../../driver/plugins.ts';

export async function openCompanion({ page }: Application) {
  const panel = page.locator('.panel-body').filter({ has: page.locator('[data-plugin-view="sample.companion"]') });
  const icon = page.locator('[data-panel-key="sample.companion:companion"]');
  const status = panel.locator('p[role=status]');
  await openPanel(icon, status);
  return {
    panel,
    // The name has to match exactly, since "Write" is also the beginning of "Write once", and
    // "Start" of "Start without end".
    async press(name: string): Promise<void> {
      await panel.getByRole('button', { name, exact: true }).click();
    },
    // Reads the status anew until it matches or the time is up. The caller must await it, or
    // nothing is checked.
    says: (text: string | RegExp, timeout = 60_000) =>
      expect.poll(() => status.textContent(), { timeout }).toMatch(text),
  };
}
