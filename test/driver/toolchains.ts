import type { Application } from './application.ts';

/** Looking for toolchains takes a busy machine long. */
const PATIENT = { timeout: 90_000 };

/** Opens the list of a language's toolchains from the status bar. */
export async function openToolchains({ page }: Application, language: RegExp): Promise<void> {
  await page.locator('#statusbar').getByText('Toolchains ▾').click(PATIENT);
  await page.getByRole('option', { name: language }).click();
  await page.getByPlaceholder('Choose a toolchain').waitFor(PATIENT);
}

/** Chooses from the list, which the application also opens itself when it needs to know: the first of that name. */
export async function chooseToolchain({ page }: Application, name: string | RegExp = /./): Promise<void> {
  await page.getByPlaceholder('Choose a toolchain').waitFor(PATIENT);
  // Other views have lists that are closed.
  await page.getByRole('option', { name }).filter({ visible: true }).first().click();
}
