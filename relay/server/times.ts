export const minute = 60_000;
export const hour = 60 * minute;
export const day = 24 * hour;

/** The form in which times travel. */
export function iso(time: number): string {
  return new Date(time).toISOString();
}
