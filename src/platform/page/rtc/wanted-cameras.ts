/** So many cameras are received at a time, however many there are. */
const mostCameras = 9;

/** Whose cameras to receive: those who spoke last come first, then the others in their order. */
export function camerasWanted(present: Iterable<string>, recent: Iterable<string>): string[] {
  const shown = new Set(present);
  const spoke = [...recent].filter((identity) => shown.has(identity));
  return [...new Set([...spoke, ...shown])].slice(0, mostCameras);
}
