/** "950", "1.3K", "12K", "2.5M": a number for where there is little room. */
export function compactCount(count: number): string {
  const short = (of: number, digits: number) => of.toFixed(digits).replace(/\.0$/, "");
  if (count < 1000) return String(count);
  if (count < 1_000_000) return `${short(count / 1000, count < 10_000 ? 1 : 0)}K`;
  return `${short(count / 1_000_000, 1)}M`;
}
