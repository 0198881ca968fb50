/** Whether an assertion lets its caller go on. For one who only asks, and to whom the reason of a refusal is nothing. */
export function passes(assertion: () => void): boolean {
  try {
    assertion();
    return true;
  } catch {
    return false;
  }
}
