/** What the user's past stories can be narrowed to, in the order of the choices. */
export const historyBuckets = ["all", "text", "photo", "video", "audio"] as const;

export type HistoryBucket = (typeof historyBuckets)[number];

/** A kind that this version doesn't know counts as a text. */
export function historyBucketOf(kind: string): Exclude<HistoryBucket, "all"> {
  if (kind === "image") return "photo";
  return kind === "video" || kind === "audio" ? kind : "text";
}
