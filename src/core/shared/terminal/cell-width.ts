/** Ranges of characters that take two columns: East Asian scripts, their signs and forms, and emoji. */
const WIDE: readonly (readonly [number, number])[] = [
  [0x11_00, 0x11_5f],
  [0x23_29, 0x23_2a],
  [0x2e_80, 0x30_3e],
  [0x30_40, 0xa4_cf],
  [0xac_00, 0xd7_a3],
  [0xf9_00, 0xfa_ff],
  [0xfe_10, 0xfe_19],
  [0xfe_30, 0xfe_6f],
  [0xff_00, 0xff_60],
  [0xff_e0, 0xff_e6],
  [0x1_f3_00, 0x1_fa_ff],
  [0x2_00_00, 0x3_ff_fd],
];
const FIRST_COMBINING = 0x3_00;
const COMBINING = /^\p{M}/u;
export const ZERO_WIDTH_JOINER = '\u200D';

/** Columns that a character takes in a terminal. A mark, a joiner and a variation selector take none. */
export function cellWidth(glyph: string): 0 | 1 | 2 {
  const code = glyph.codePointAt(0) ?? 0;
  if (code < FIRST_COMBINING) return 1;
  if (glyph.startsWith(ZERO_WIDTH_JOINER) || COMBINING.test(glyph)) return 0;
  return WIDE.some(([first, last]) => code >= first && code <= last) ? 2 : 1;
}
