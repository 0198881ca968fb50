export interface SafeUrlOptions {
  /** What relative addresses are relative to. */
  readonly base?: string | undefined;
  /** The only origins that addresses may have. */
  readonly allowedOrigins?: readonly string[] | undefined;
}

/** An address of a web page in its normal form; undefined for any other, and for one that carries a login. */
export function safeHttpUrl(value: unknown, { base, allowedOrigins }: SafeUrlOptions = {}): string | undefined {
  const url = URL.parse(String(value), base);
  if (!url || !/^https?:$/.test(url.protocol) || url.username !== '' || url.password !== '') return undefined;
  return allowedOrigins && !allowedOrigins.includes(url.origin) ? undefined : url.href;
}

/** Lets a click on a link under `root` open its address through `openExternal`. Links that lead elsewhere become inert. */
export function bindSafeLinks<Root extends ParentNode>(
  root: Root,
  openExternal: (url: string) => void,
  options?: SafeUrlOptions,
): Root {
  for (const anchor of root.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    if (anchor.dataset['vornSafeLink'] === 'true') continue;
    const url = safeHttpUrl(anchor.getAttribute('href'), options);
    if (url === undefined) {
      disable(anchor);
      continue;
    }
    anchor.href = url;
    anchor.rel = 'noopener noreferrer';
    anchor.dataset['vornSafeLink'] = 'true';
    anchor.addEventListener('click', (event) => {
      event.preventDefault();
      openExternal(url);
    });
  }
  return root;
}

/**
 * Makes the links of a drawn preview safe: those within the document and to web pages stay, and the window's own guard
 * asks before it opens a page.
 */
export function bindPreviewLinks(root: ParentNode): void {
  for (const anchor of root.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    const href = anchor.getAttribute('href')!;
    if (href.startsWith('#')) continue;
    if (safeHttpUrl(href) === undefined) disable(anchor);
    else anchor.rel = 'noopener noreferrer';
  }
}

function disable(anchor: HTMLAnchorElement): void {
  anchor.removeAttribute('href');
  anchor.setAttribute('aria-disabled', 'true');
}
