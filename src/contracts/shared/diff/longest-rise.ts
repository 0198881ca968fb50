/** The places of the longest rising part of a list whose numbers are all different. */
export function longestRise(numbers: Int32Array): Int32Array {
  /** For each length of a rise the place of the smallest number that ends one. */
  const ends = new Int32Array(numbers.length);
  const before = new Int32Array(numbers.length);
  let longest = 0;
  for (let place = 0; place < numbers.length; place++) {
    const number = numbers[place]!;
    let low = 0;
    let high = longest;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (numbers[ends[middle]!]! < number) low = middle + 1;
      else high = middle;
    }
    if (low > 0) before[place] = ends[low - 1]!;
    ends[low] = place;
    if (low === longest) longest++;
  }
  const rise = new Int32Array(longest);
  for (let length = longest, place = ends[longest - 1] ?? 0; length > 0; place = before[place]!) rise[--length] = place;
  return rise;
}
