import { asText } from "#core/json.ts";

type Item = Readonly<Record<string, unknown>>;

/** A post that members have reported, with all reports of it. */
export interface ReportedPost {
  readonly post: string;
  readonly author: string | undefined;
  /** So many have reported it that nobody sees it until the staff decides. */
  readonly held: boolean;
  readonly reports: readonly Report[];
}

interface Report {
  readonly reason: string;
  readonly note: string;
  /** The words of the post, where the reporter has shown them. */
  readonly revealed: string;
}

/** The staff's list "reports", with one entry for each post. Those that are held come first. */
export function reportedPosts(items: readonly Item[]): ReportedPost[] {
  const posts = new Map<string, ReportedPost & { reports: Report[] }>();
  for (const item of items) {
    const post = asText(item.post);
    if (!post || item.removed === true) continue;
    const known = posts.get(post) ?? { post, author: asText(item.pn), held: item.held === true, reports: [] };
    const [reason = "", note = "", revealed = ""] = [item.reason, item.note, item.revealed].map(asText);
    known.reports.push({ reason, note, revealed });
    posts.set(post, known);
  }
  const all = [...posts.values()];
  return [...all.filter(({ held }) => held), ...all.filter(({ held }) => !held)];
}
