const longest = 3600;

/** Digits as they stand in the two fields of the timer. */
export interface TypedTime {
  minutes: string;
  seconds: string;
}

/** The fields for a time in seconds; both are empty for none. */
export function typedTimeOf(total: number): TypedTime {
  if (total <= 0) return { minutes: "", seconds: "" };
  return { minutes: String(Math.floor(total / 60)), seconds: String(total % 60) };
}

/** Nothing unless it is a time from one second to one hour. An empty field counts as 0. */
export function secondsOf({ minutes, seconds }: TypedTime): number | undefined {
  const total = Number(minutes) * 60 + Number(seconds);
  return total > 0 && total <= longest && Number(seconds) < 60 ? total : undefined;
}
