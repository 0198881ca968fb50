/**
 * Finds the heading a fragment points to by deriving each heading's name in document order until
 * one matches.
 */
export const HEADINGS = 'h1, h2, h3, h4, h5, h6';

/** The heading that a link within a document means: its words in lower case, joined by hyphens. */
export function findLinkedHeading(root: ParentNode, fragment: string): Element | undefined {
  const wanted = decodeFragment(fragment);
  const used = new Map<string, number>();
  for (const heading of root.querySelectorAll(HEADINGS)) {
    const name = headingName(heading.textContent);
    const earlier = used.get(name) ?? 0;
    used.set(name, earlier + 1);
    // The second heading named "Setup" answers to "setup-1", the third to "setup-2", so document
    // order matters.
    if ((earlier === 0 ? name : `${name}-${earlier}`) === wanted) return heading;
  }
  return undefined;
}

function headingName(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\- ]/gu, '')
    .replaceAll(' ', '-');
}

function decodeFragment(fragment: string): string {
  try {
    return decodeURIComponent(fragment).toLowerCase();
  } catch {
    // A stray percent sign, as in "100%", makes decoding throw; the fragment is then compared
    // undecoded.
    return fragment.toLowerCase();
  }
}
