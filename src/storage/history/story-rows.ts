import type { Database } from "#platform/database.ts";

/** A story as its row keeps it. Its owner turns the texts into lists and maps. */
export interface StoryRow {
  id: string;
  /** An account id; empty for an own story. */
  author: string;
  mine: number;
  kind: string;
  body: string | null;
  blob_id: string | null;
  blob_key: string | null;
  content_type: string | null;
  ts: number;
  expires: number;
  viewed: number;
  viewers: string | null;
  reactions: string | null;
  repliers: string | null;
}

export type NewStory = Omit<StoryRow, "viewed" | "viewers" | "reactions" | "repliers">;

/** Adds a Flash. One that is there already stays as it is. */
export function insertStory(db: Database, story: NewStory): void {
  db.run(
    `INSERT OR IGNORE INTO stories
      (id, author, mine, kind, body, blob_id, blob_key, content_type, ts, expires)
      VALUES (@id, @author, @mine, @kind, @body, @blob_id, @blob_key, @content_type, @ts, @expires)`,
    {
      id: story.id,
      author: story.author,
      mine: story.mine,
      kind: story.kind,
      body: story.body,
      blob_id: story.blob_id,
      blob_key: story.blob_key,
      content_type: story.content_type,
      ts: story.ts,
      expires: story.expires,
    },
  );
}

/** The oldest first. */
export function loadStories(db: Database): StoryRow[] {
  return db.all<StoryRow>("SELECT * FROM stories ORDER BY ts");
}

export function markStoryViewed(db: Database, id: string): void {
  db.run("UPDATE stories SET viewed = 1 WHERE id = ?", id);
}

export function setStoryViewers(db: Database, id: string, viewers: string): void {
  db.run("UPDATE stories SET viewers = ? WHERE id = ?", viewers, id);
}

export function setStoryReactions(db: Database, id: string, reactions: string): void {
  db.run("UPDATE stories SET reactions = ? WHERE id = ?", reactions, id);
}

export function setStoryRepliers(db: Database, id: string, repliers: string): void {
  db.run("UPDATE stories SET repliers = ? WHERE id = ?", repliers, id);
}

export function deleteStory(db: Database, id: string): void {
  db.run("DELETE FROM stories WHERE id = ?", id);
}

/**
 * Ends an own story, or deletes it when no end is given. Who has to be told is written down with it, so that a kill right
 * after this can't leave it up. `until` is when it would have ended anyway.
 */
export function retractStory(
  db: Database,
  id: string,
  end: number | undefined,
  peers: readonly string[],
  until: number,
): void {
  if (end === undefined) deleteStory(db, id);
  else db.run("UPDATE stories SET expires = ? WHERE id = ?", end, id);
  for (const peer of peers)
    db.run(
      "INSERT OR REPLACE INTO story_pending_del (story_id, peer, until) VALUES (?, ?, ?)",
      id,
      peer,
      until,
    );
}

/** The user's own stories are kept, for their archive. */
export function purgeExpiredStories(db: Database, now: number): void {
  db.run("DELETE FROM stories WHERE expires < ? AND mine = 0", now);
}

/** An own story was deleted, and this peer hasn't been told yet. */
export interface PendingStoryDel {
  story_id: string;
  peer: string;
  /** When to give up telling them. */
  until: number;
}

export function removePendingStoryDel(db: Database, story: string, peer: string): void {
  db.run("DELETE FROM story_pending_del WHERE story_id = ? AND peer = ?", story, peer);
}

export function loadPendingStoryDel(db: Database): PendingStoryDel[] {
  return db.all<PendingStoryDel>("SELECT * FROM story_pending_del");
}

export function purgeStalePendingStoryDel(db: Database, now: number): void {
  db.run("DELETE FROM story_pending_del WHERE until < ?", now);
}
