const SVG = 'http://www.w3.org/2000/svg';

/** The product's mark, in the colour of the text around it. */
export function productMark(className: string): SVGElement {
  const mark = document.createElementNS(SVG, 'svg');
  mark.setAttribute('class', className);
  mark.setAttribute('viewBox', '0 0 24 24');
  mark.setAttribute('aria-hidden', 'true');
  const letter = document.createElementNS(SVG, 'path');
  letter.setAttribute('d', 'M3 4h5.2l3.8 9.2L15.8 4H21l-6.9 16H9.9Z');
  mark.append(letter);
  return mark;
}
