/** The form in which times travel. */
export function iso(time: number): string {
  return new Date(time).toISOString();
}
