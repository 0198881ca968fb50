/** Small image and PDF files, written out by hand. */
import { createHash, randomBytes } from 'node:crypto';
import { PNG } from 'pngjs';

/** One pixel: red for 0.5 s, then blue with no delay given, for ever. */
export const BLINKING_GIF = Buffer.from(
  '474946383961' +
    '01000100800000' +
    'ff00000000ff' +
    '21ff0b4e45545343415045322e300301000000' +
    ('21f9040032000000' + '2c000000000100010000' + '0202440100') +
    ('21f9040000000000' + '2c000000000100010000' + '02024c0100') +
    '3b',
  'hex',
);

/** Noise does not compress: the file is as large as its pixels. */
export function noisePng(width: number, height: number): { file: Buffer; pixels: Buffer } {
  const pixels = randomBytes(width * height * 4);
  for (let at = 3; at < pixels.length; at += 4) pixels[at] = 255;
  const png = Object.assign(new PNG({ width, height }), { data: pixels });
  return { file: PNG.sync.write(png, { deflateLevel: 0, filterType: 0 }), pixels };
}

const PASSWORD_PADDING = Buffer.from('28bf4e5e4e758a4164004e56fffa01082e2e00b6d0683e802f0ca9fe6453697a', 'hex');

function rc4(key: Buffer, data: Buffer): Buffer {
  const box = Array.from({ length: 256 }, (_, index) => index);
  const swap = (a: number, b: number) => ([box[a], box[b]] = [box[b]!, box[a]!]);
  for (let i = 0, j = 0; i < 256; i++) swap(i, (j = (j + box[i]! + key[i % key.length]!) & 255));
  let [i, j] = [0, 0];
  return Buffer.from(
    data.map((byte) => {
      swap((i = (i + 1) & 255), (j = (j + box[i]!) & 255));
      return byte ^ box[(box[i]! + box[j]!) & 255]!;
    }),
  );
}

/** The oldest scheme, with a key of 40 bits. Only the first page's content is sealed with it. */
function encryption(password: string): { trailer: string; seal(content: string, object: number): string } {
  const [owner, id] = [Buffer.alloc(32, 1), Buffer.alloc(16, 2)];
  const padded = Buffer.concat([Buffer.from(password), PASSWORD_PADDING]).subarray(0, 32);
  const key = createHash('md5')
    .update(Buffer.concat([padded, owner, Buffer.from('fcffffff', 'hex'), id]))
    .digest()
    .subarray(0, 5);
  const user = rc4(key, PASSWORD_PADDING).toString('hex');
  return {
    trailer: `/Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O <${owner.toString('hex')}> /U <${user}> >> /ID [<${id.toString('hex')}> <${id.toString('hex')}>]`,
    seal(content, object) {
      const own = createHash('md5')
        .update(Buffer.concat([key, Buffer.of(object, 0, 0, 0, 0)]))
        .digest();
      return rc4(own.subarray(0, 10), Buffer.from(content, 'latin1')).toString('latin1');
    },
  };
}

export interface PdfParts {
  /** Further entries of the catalogue, which may name object 11: a form field. */
  readonly catalogue?: string;
  readonly password?: string;
  /** Bytes of a stream that nothing uses. */
  readonly ballast?: number;
}

/** Two pages of 200 by 100. The first is teal in its lower half, says "Harbour chart" and has four links. */
export function chartPdf({ catalogue = '', password, ballast = 0 }: PdfParts = {}): Buffer {
  const stream = (content: string) => `<< /Length ${content.length} >>\nstream\n${content}\nendstream`;
  const link = (target: string) => `<< /Subtype /Link /Rect [0 0 10 10] /Border [0 0 0] ${target} >>`;
  const links = [
    '/A << /S /URI /URI (https://example.test/tides) >>',
    '/Dest [4 0 R /Fit]',
    '/A << /S /URI /URI (ftp://example.test/) >>',
    '/A << /S /GoToR /F (https://example.test/other.pdf) /D [0 /Fit] /NewWindow false >>',
  ];
  const lock = password === undefined ? undefined : encryption(password);
  const drawing = 'BT /F 24 Tf 20 65 Td (Harbour chart) Tj ET 0 0.5 0.5 rg 0 0 200 50 re f';
  const objects = [
    `<< /Type /Catalog /Pages 2 0 R /Outlines 6 0 R ${catalogue} >>`,
    '<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 200 100] >>',
    `<< /Type /Page /Parent 2 0 R /Contents 5 0 R /Annots [${links.map(link).join(' ')}]
        /Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >> >>`,
    '<< /Type /Page /Parent 2 0 R /Rotate 90 >>',
    stream(lock?.seal(drawing, 5) ?? drawing),
    '<< /First 7 0 R /Last 7 0 R >>',
    '<< /Title (Approach) /Parent 6 0 R /Dest [3 0 R /Fit] /First 8 0 R /Last 8 0 R >>',
    '<< /Title (Berths) /Parent 7 0 R /Dest [4 0 R /Fit] >>',
    '<< /Title (Harbour) >>',
    stream('x'.repeat(ballast)),
    '<< /Subtype /Widget /FT /Tx /T (name) /Rect [0 0 10 10] >>',
  ];
  let file = '%PDF-1.7\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, body] of objects.entries()) {
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`;
    file += `${index + 1} 0 obj\n${body}\nendobj\n`;
  }
  const trailer = `<< /Size ${objects.length + 1} /Root 1 0 R /Info 9 0 R ${lock?.trailer ?? ''} >>`;
  return Buffer.from(`${file}${table}trailer\n${trailer}\nstartxref\n${file.length}\n%%EOF\n`, 'latin1');
}
