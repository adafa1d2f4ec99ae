import { asInteger, asMap, asText, readJsonObject } from "#core/json.ts";
import { type Moment, noteChange } from "../last-change.ts";
import { changeable, type Message } from "../message.ts";

export const mostPollOptions = 10;
/** Of a question, a name and an option. */
export const longestPollText = 1024;

/** Far more than a group has members. Made-up ballot tokens would otherwise grow a poll's text without end. */
const mostVotes = 1000;

/** Each member's device keeps its own, and counts the votes that reach it. */
export interface Poll {
  readonly question: string;
  readonly name: string;
  /** An option is known by its index. */
  readonly options: readonly string[];
  readonly anonymous: boolean;
  /** The chosen option, by account; in an anonymous poll, by ballot token. */
  readonly votes: ReadonlyMap<string, number>;
}

export interface Vote {
  /** The index of an option. Below 0, the vote is withdrawn. */
  readonly opt: number;
  /** The ballot token, in an anonymous poll. */
  readonly tok?: string | undefined;
}

export interface PollOptionVoters {
  readonly option: string;
  readonly count: number;
  /** Empty in an anonymous poll. */
  readonly voters: readonly string[];
}

/** The text of a poll message. */
export function encodePoll({ anonymous, name, options, question, votes }: Poll): string {
  // `fromEntries` keeps a key such as "__proto__" as a plain one.
  const tally = Object.fromEntries(votes);
  const kept = anonymous ? { a: true, t: tally } : { v: tally };
  return JSON.stringify({ q: question, o: options, ...kept, n: name || undefined });
}

/** Any text reads as a poll, if only as one without options. */
export function decodePoll(text: string): Poll {
  const { a, n, o, q, t, v } = readJsonObject(text) ?? {};
  return {
    question: wordsOf(q ?? ""),
    name: asText(n) ?? "",
    options: Array.isArray(o) ? o.map(wordsOf) : [],
    anonymous: a === true,
    votes: asMap(a === true ? t : v, asInteger),
  };
}

/** Other devices may send a number as an option. A list or an object says nothing, and `String` could throw on it. */
export function wordsOf(value: unknown): string {
  return typeof value === "object" && value !== null ? "" : String(value);
}

/** The poll's new text; nothing when the vote doesn't count. `voter` is the account that it came from. */
export function applyPollVote(text: string, voter: string, { opt, tok }: Vote): string | undefined {
  const poll = decodePoll(text);
  const [key, longest] = poll.anonymous ? [tok, 32] : [voter, 64];
  if (poll.options.length === 0 || opt >= poll.options.length) return undefined;
  if (!key || key.length > longest) return undefined;
  const votes = new Map(poll.votes);
  if (opt < 0) votes.delete(key);
  else votes.set(key, opt);
  if (votes.size > mostVotes) return undefined;
  // Sorted, or the order of anonymous ballots would tell who was first.
  return encodePoll({ ...poll, votes: new Map([...votes].sort(([a], [b]) => (a < b ? -1 : 1))) });
}

/** By the account, or by the ballot token in an anonymous poll. */
function voterOf({ anonymous }: Poll, voter: string, { tok }: Vote): string | undefined {
  return anonymous ? tok : voter;
}

/** When a voter last chose in this poll, or withdrew their vote. */
export function votedAt({ changedAt, text }: Message, voter: string, vote: Vote): number | undefined {
  return changedAt.get(changeable.vote(voterOf(decodePoll(text), voter, vote) ?? ""));
}

/**
 * Counts a vote unless its voter has made a later one. Gives the poll's new text and what is kept beside it; nothing when the vote
 * doesn't count.
 */
export function castVote(
  message: Pick<Message, "changedAt" | "deleted" | "mediaKind" | "text">,
  voter: string,
  vote: Vote,
  made: Moment,
): [text: string, change: { name: string; at: number }] | undefined {
  const { changedAt, deleted, mediaKind } = message;
  const text = mediaKind === "poll" && !deleted ? applyPollVote(message.text, voter, vote) : undefined;
  if (text === undefined) return undefined;
  const poll = decodePoll(message.text);
  const key = voterOf(poll, voter, vote) ?? "";
  const name = changeable.vote(key);
  // Votes that were withdrawn leave their times.
  if (changedAt.size >= mostVotes && !changedAt.has(name)) return undefined;
  const value = Math.max(-1, vote.opt);
  if (!noteChange(changedAt, name, { ...made, value }, poll.votes.get(key) ?? -1)) return undefined;
  message.text = text;
  return [text, { name, at: made.at }];
}

export function pollVoters({ anonymous, options, votes }: Poll): PollOptionVoters[] {
  return options.map((option, index) => {
    const keys = [...votes].filter(([, chosen]) => chosen === index).map(([key]) => key);
    return { option, count: keys.length, voters: anonymous ? [] : keys.sort() };
  });
}
