import { expect, it } from 'vitest';
import { bindPreviewLinks, bindSafeLinks, safeHttpUrl } from './safe-links.ts';
import { sanitizeCss } from './sanitize-css.ts';
import { sanitizeMarkup, sanitizeToFragment } from './sanitize-markup.ts';
import { sanitizeSvg, SVG_POLICY } from './sanitize-svg.ts';

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';

/** What a document could try, and what is left of it. */
it.each([
  ['scripts', '<p>a<script>attack()</script></p>', '<p>a</p>'],
  ['event attributes', '<img src=x onerror="attack()"><b onclick=attack()>b</b>', '<img><b>b</b>'],
  ['a script address', '<a href="java\tscript:attack()">a</a>', '<a>a</a>'],
  ['a document in an address', '<a href="data:text/html,<script>attack()</script>">a</a>', '<a>a</a>'],
  ['frames and objects', '<iframe src="https://x.test"></iframe><object data="x"></object><embed src="x">b', 'b'],
  ['forms', '<form action="https://x.test"><input name="a"></form>', '<input>'],
  ['style sheets', '<style>body { display: none }</style>b', 'b'],
  ['pictures from elsewhere', '<img src="https://x.test/a.png" srcset="https://x.test/b.png 2x">', '<img>'],
  ['pictures of the page itself', '<img src="icon.svg">', '<img>'],
  ['a drawing as a picture', '<img src="data:image/svg+xml,<svg/>">', '<img>'],
  ['its own pictures', `<img src="${PIXEL}">`, `<img src="${PIXEL}">`],
  ['sounds', '<audio src="https://x.test/a.mp3"></audio><video poster="https://x.test"></video>b', 'b'],
  ['names of the page', '<p id="app" name="body">a</p>', '<p>a</p>'],
  [
    'a style that leaves its place',
    '<p style="position:fixed;inset:0;height:2em;background:url(https://x.test)">a</p>',
    '<p style="height:2em">a</p>',
  ],
  ['a style in disguise', '<p style="co\\6cor:red;width:expression(attack())">a</p>', '<p style="">a</p>'],
  [
    'a drawing that runs',
    '<svg><animate onbegin="attack()"/><a><path onclick="attack()"/></a></svg>',
    '<svg><a><path></path></a></svg>',
  ],
  ['a drawing that refers', '<svg><use href="https://x.test#a"></use><image href="x"></image></svg>', '<svg></svg>'],
  [
    'markup that changes when it is read again',
    '<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=attack()&gt;">',
    undefined,
  ],
  ['markup that hides in a comment', '<svg></p><style><a id="</style><img src=1 onerror=attack()>">', undefined],
])('leaves nothing of %s', async (_, markup, expected) => {
  let attacks = 0;
  Object.assign(window, { attack: () => attacks++ });
  const cleaned = sanitizeMarkup(markup);
  if (expected !== undefined) expect(cleaned).toBe(expected);
  const place = document.createElement('div');
  document.body.append(place);
  place.innerHTML = cleaned;
  place.append(sanitizeToFragment(markup));
  expect(place.querySelector('[onerror], [onclick], script, style')).toBeNull();
  await new Promise((resolve) => setTimeout(resolve, 20));
  place.remove();
  expect(attacks).toBe(0);
});

it.each([
  ['fill: url(#a)', 'fill: url(#a)'],
  ['fill: url( "#a-b" )', 'fill: url( "#a-b" )'],
  [`fill: url("#a')`, 'fill: none'],
  ['fill: url(data:image/png,x); color: red', 'fill: none; color: red'],
  ['@import "x.css"; a { color: red }', ' a { color: red }'],
  ['fill: u\\72l(https://x.test)', ''],
  ['fill: u/**/rl(https://x.test)', ''],
  ['fill: url(https://x.test', ''],
  [':h\\6fst-context([title^="a"]) rect { width: 9px }', ''],
  ['width: expression(1); color: red', 'width: ; color: red'],
  ['content: "\\110000 \\0 "', 'content: "\\110000 \\0 "'],
  [null, ''],
])('cleans the style %s', (style, expected) => expect(sanitizeCss(style)).toBe(expected));

const svg = (content: string, attributes = ''): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink"${attributes}>${content}</svg>`;

it.each([
  ['<use xlink:href="#a" xlink:title="t"/>', '<use xlink:href="#a"/>'],
  ['<use xlink:href="https://x.test#a"/>', '<use/>'],
  ['<a href="javascript:attack()"><path onclick="attack()" src="x" d="M0"/></a>', '<a><path d="M0"/></a>'],
  ['<rect fill="url(#a)" stroke="url(https://x.test)"/>', '<rect fill="url(#a)"/>'],
  ['<foreignObject><b xmlns="http://www.w3.org/1999/xhtml">b</b></foreignObject><script>attack()</script><g/>', '<g/>'],
  ['<a id="x"/><set attributeName="href" to="javascript:attack()"/>', '<a id="x"/>'],
  ['<style>a { fill: url(https://x.test) }</style>', '<style>a { fill: none }</style>'],
])('cleans the drawing %s', (content, expected) => expect(sanitizeSvg(svg(content))).toBe(svg(expected)));

it('refuses drawings that are none or too large', () => {
  expect(() => sanitizeSvg('')).toThrow('SVG exceeds the content policy');
  expect(() => sanitizeSvg(svg('й'), { ...SVG_POLICY, maxBytes: svg('й').length })).toThrow('content policy');
  expect(() => sanitizeSvg('<svg')).toThrow('Invalid SVG document');
  expect(() => sanitizeSvg('<p/>')).toThrow('Invalid SVG document');
  const blocked = `<script>${'<a/>'.repeat(9)}</script>`;
  expect(() => sanitizeSvg(svg(`${blocked}<a/>`), { ...SVG_POLICY, maxElements: 2 })).not.toThrow();
  expect(() => sanitizeSvg(svg('<a/><a/>'), { ...SVG_POLICY, maxElements: 2 })).toThrow('element policy');
});

it.each([
  ['HTTP://X.test', {}, 'http://x.test/'],
  ['a/b', { base: 'https://x.test/c/' }, 'https://x.test/c/a/b'],
  ['a/b', {}, undefined],
  ['https://user:secret@x.test', {}, undefined],
  ['mailto:a@x.test', {}, undefined],
  ['https://x.test', { allowedOrigins: ['https://y.test'] }, undefined],
])('takes the address %s as %o says', (address, options, expected) =>
  expect(safeHttpUrl(address, options)).toBe(expected),
);

it('opens safe links once and leaves the others inert', () => {
  const place = document.createElement('div');
  place.innerHTML =
    '<a href="https://x.test/a">a</a><a href="#b">b</a><a href="c.md">c</a><a href="mailto:d@x.test">d</a>';
  const hrefs = (root: Element) => [...root.querySelectorAll('a')].map((link) => link.getAttribute('href'));
  const preview = place.cloneNode(true) as Element;
  bindPreviewLinks(preview);
  expect(hrefs(preview)).toEqual(['https://x.test/a', '#b', null, null]);
  expect(preview.querySelectorAll('a[aria-disabled="true"]')).toHaveLength(2);

  const opened: string[] = [];
  bindSafeLinks(place, (url) => opened.push(url));
  bindSafeLinks(place, (url) => opened.push(url));
  place.querySelector('a')!.click();
  expect(opened).toEqual(['https://x.test/a']);
  expect(hrefs(place)).toEqual(['https://x.test/a', null, null, null]);
});
