/** How long a recording has been going, and how long it still may: "1:15", "0:42 · 0:18 left". */
export function recordingTime(elapsedMs: number, longestMs?: number): string {
  const elapsed = Math.max(0, Math.floor(elapsedMs / 1000));
  if (longestMs === undefined) return fmtDur(elapsed);
  const left = Math.max(0, Math.floor(longestMs / 1000) - elapsed);
  return `${fmtDur(elapsed)} · ${fmtDur(left)} left`;
}

/** "0:05", "75:03". */
export function fmtDur(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;
}
