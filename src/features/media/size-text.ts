/**
 * Words a byte count for display, with one decimal from a mebibyte upwards.
 */
const mebibyte = 1_048_576;

/** "1023 B", "2 KB", "5.2 MB" */
export function fmtBytes(size: number | undefined): string {
  if (size === undefined) return "";
  if (size < 1024) return `${size} B`;
  return size < mebibyte ? `${Math.round(size / 1024)} KB` : `${(size / mebibyte).toFixed(1)} MB`;
}
