/*
 * Takes sealed posts and their files from members, and lets staff pin, remove, restore and mute. A
 * post is read by `readDraft`, tied to its sender by `ask`, checked by `#expectFits` and stored by
 * `#keep`, which publishes it. Files are uploaded first and stay without a post until a draft
 * names them. Moderation goes through one call, whose `op` decides whether `target` is a post or a
 * member's mark.
 */
import { hour } from "#core/durations.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { communityStatements } from "#crypto/zidure/community-statements.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { Answer, type Call, type Calls, type Fields } from "../../server/requests/calls.ts";
import { Given } from "../../server/requests/given.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { isId, isKey } from "../ids.ts";
import { readForm } from "../multipart.ts";
import type { PostRow } from "../shelf.ts";
import type { Asker, Communities, KnownAsker } from "./communities.ts";
import { takeDown } from "./post-removal.ts";
import { report } from "./reports.ts";
import { type MemberRow, outranks } from "./roster.ts";
import { sealedPost } from "./sealed-posts.ts";

/** What the longest chapter can take once it is sealed. */
const longestSealed = 400_000;
const mostMedia = 10;
const mostPins = 50;
/**
 * `readDraft` turns a longer tag into an empty one, which `#expectFits` then refuses as untagged.
 */
const longestTag = 1024;

/** A post as it was sent. */
type Draft = ReturnType<typeof readDraft>;

/** Takes the sealed posts of members, and what the staff does with them. */
export class Posting {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "POST /api/echo/{echo}/posts": (call) => {
      const { relay, shelf } = this.communities.zidure;
      relay.disk.takeBody(call);
      const draft = readDraft(call.body);
      const asker = this.communities.ask(call, { by: "pn", may: "writer", proof: "token" }, ({ community }) =>
        communityStatements.sealedPostMessage(
          { community, post: draft.id, epoch: draft.epoch },
          { sealed64: draft.sealed, fc: draft.commitment },
          draft,
        ),
      );
      // This stands before the lookup, so sending a post again counts as a write too.
      this.communities.zidure.limitWrites(asker.token);
      const known = shelf.post(asker.community.id, draft.id);
      // The answer was lost, and it is sent again.
      if (known?.sig === draft.sig) return new Answer(201, sealedPost(known));
      if (known) throw new Refusal(409, "duplicate");
      // A post that is sent again has been answered by now. It needs no new work, and still gets
      // its answer if the epoch has moved on since.
      const isOpen = this.#expectFits(asker, draft);
      this.communities.zidure.expectWork(call.body.maybeObject("pow"));
      return new Answer(201, sealedPost(this.#keep(asker, draft, isOpen)));
    },

    "POST /api/echo/{echo}/sealed_media": (call) => {
      const { uploads } = this.communities.zidure;
      const form = readForm(call.bytes, call.headers["content-type"]);
      const file = form.get("file");
      if (!file?.length) throw new Refusal(400, "bad_form");
      // The form carries the sender's mark and signature, so `ask` is pointed at these fields
      // instead of a JSON body.
      const from = new Given({ pn: form.get("pn")?.toString(), sig: form.get("sig")?.toString() });
      const { community, mark, token } = this.communities.ask(
        call,
        { from, by: "pn", may: "writer", proof: "token" },
        ({ community }) => EchoPublicCrypto.mediaMessage(community, file),
      );
      this.communities.zidure.limitWrites(token);
      uploads.limit(mark);
      const upload = { prefix: "", type: "application/octet-stream", ms: 0, file: call.kept[0] };
      // The file is kept under the community and the mark of the uploader. `#expectFits` looks for
      // the same two, so a draft under another mark can't use it.
      return new Answer(201, { id: uploads.keep({ echo: community.id, pn: mark, ...upload }) });
    },

    "POST /api/echo/{echo}/pin": (call) => {
      const pins = call.body.texts("pids", mostPins);
      const { community } = this.communities.ask(call, { may: "staff" }, (caller) =>
        communityStatements.pinMessage(caller, pins),
      );
      this.communities.expectPresent(community, call.body);
      const { shelf, store } = this.communities.zidure;
      // Only live posts that answer no other can be pinned. An unknown id gives undefined, which
      // isn't null, and drops out as well.
      const isThere = (id: string) => shelf.livePost(community.id, id)?.parent === null;
      // The first place of a repeated id counts: a, b, a becomes a, b. The result replaces the
      // whole earlier list, and the caller gets back what was really kept.
      const kept = [...new Set(pins)].filter(isThere);
      store.run("UPDATE communities SET pins = ? WHERE id = ?", kept.join(), community.id);
      return { pins: kept };
    },

    "POST /api/echo/{echo}/mod": (call) => this.#moderate(call),

    "POST /api/echo/{echo}/posts/{post}/report": (call) => report(this.communities, call),
  };

  /** Refuses what doesn't belong here, and gives whether anybody may read it. */
  #expectFits({ community, mark, member }: KnownAsker, { epoch, media, og, parent }: Draft): boolean {
    const { zidure } = this.communities;
    const { shelf, store } = zidure;
    if (community.closed) throw new Refusal(403, "closed");
    // An epoch is open if `Keys` stored an open key for it. Say a community goes hidden at epoch
    // 5, which has one: posts are refused until the staff has made the keys of epoch 6, which come
    // without an open key.
    const isOpen =
      store.get(
        "SELECT 1 FROM community_open_keys WHERE community = ? AND epoch = ?",
        community.id,
        epoch,
      ) !== undefined;
    // Strangers have the key of an open community, and keep it when it closes.
    if (epoch !== community.epoch || (isOpen && community.hidden)) throw new Refusal(409, "stale_epoch");
    if (parent && !shelf.livePost(community.id, parent)) throw new Refusal(404, "no_post");
    if (!og) throw new Refusal(400, "untagged");
    // The file has to be free still, so no two posts share one.
    const isOwn = "SELECT 1 FROM media WHERE id = ? AND echo = ? AND pn = ? AND post IS NULL";
    if (!media.every((id) => store.get(isOwn, id, community.id, mark))) throw new Refusal(400, "bad_media");
    // One limit goes by the mark, the next by the member behind it.
    zidure.limitPosts(community.id, mark, { isStaff: member.role !== "member" });
    this.#limitMember(member);
    return isOpen;
  }

  /** A new mark brings nobody more posts: one member could use up what the community takes in a day. */
  #limitMember({ community, n }: MemberRow): void {
    const { now, relay, store } = this.communities.zidure;
    // Joins through all marks of the member, and counts posts of the last 60 minutes whatever has
    // become of them since.
    const posted = store.get<{ n: number }>(
      `SELECT count(*) AS n FROM posts p JOIN community_marks k ON k.community = p.echo AND k.mark = p.pn
        WHERE p.echo = ? AND p.created > ? AND k.member = ?`,
      community,
      now - hour,
      n,
    );
    // The new post isn't stored yet, so with a limit of 10 the tenth still gets in and the
    // eleventh is refused.
    if (posted && posted.n >= relay.limits.publicPostsPerHour) throw new Refusal(429, "rate_limited");
  }

  #keep({ community, mark }: Asker, draft: Draft, isOpen: boolean): PostRow {
    const { now, shelf, store } = this.communities.zidure;
    const { epoch, fc, form, id, media, og, parent, sealed, sig } = draft;
    // The row starts as 'new' and is published only after its files point to it, which needs the
    // row number from this insert. A missing parent is stored as NULL, because pinning tells first
    // posts by that.
    const { lastId } = store.run(
      `INSERT INTO posts (echo, id, parent, pn, sig, body, title, kind, form, media, tags, at, og, created, status, epoch, fc, open)
        VALUES (@echo, @id, @parent, @pn, @sig, @body, '', 'sealed', @form, @media, '', '', @og, @created,
        'new', @epoch, @fc, @open)`,
      {
        echo: community.id,
        id,
        parent: parent || null,
        pn: mark,
        sig,
        body: sealed,
        form,
        media: media.join(),
        og,
        created: now,
        epoch,
        fc,
        open: Number(isOpen),
      },
    );
    for (const file of media) store.run("UPDATE media SET post = ? WHERE id = ?", lastId, file);
    shelf.publish(this.#post(community.id, id), now);
    // Read again, since the row has changed after the insert.
    return this.#post(community.id, id);
  }

  /**
   * Treats a removed post like one that never was, so `#restore` can't bring it back. Held posts
   * do pass.
   */
  #post(community: string, id: string): PostRow {
    const post = this.communities.zidure.shelf.post(community, id);
    if (!post || post.status === "removed") throw new Refusal(404, "no_post");
    return post;
  }

  #moderate(call: Call): Fields {
    const { roster, zidure } = this.communities;
    const { shelf } = zidure;
    const text = (name: string) => call.body.textOrEmpty(name);
    const id = call.part(0);
    const by = text("by");
    const op = text("op");
    const target = text("target");
    const until = text("until");
    const author = op === "remove" ? shelf.post(id, target)?.pn : undefined;
    // A member may have changed marks since posting. The old mark leads to their row, and its
    // present mark is compared with `by`.
    const isOwn = author !== undefined && (author === by || roster.known(id, author)?.mark === by);
    const statement = () => EchoPublicCrypto.modMessage(id, op, target, until);
    // Doing it twice changes nothing.
    const remove = () => {
      // A post that doesn't exist isn't "removed" either, so it goes on to `#post` and ends in a
      // 404.
      if (shelf.post(id, target)?.status !== "removed") takeDown(shelf, this.#post(id, target));
    };
    // Authors need no rank to take back their own post, but they do have to sign for it.
    if (isOwn) {
      this.communities.ask(call, { may: "anybody", proof: "signature" }, statement);
      remove();
      return {};
    }
    const { member } = this.communities.ask(call, { may: "staff", proof: "signature" }, statement);
    // For a mute, `until` may have up to 15 digits, which a number still holds exactly. If it is
    // left out, 0 is stored, whereas unmuting stores null.
    if (op === "remove") remove();
    else if (op === "restore") this.#restore(this.#post(id, target), member);
    else if (op === "mute" && /^\d{0,15}$/.test(until)) this.#block(id, target, member, Number(until));
    else if (op === "unmute") this.#block(id, target, member, null);
    else throw new Refusal(400, "bad_request");
    return {};
  }

  /** Shows a post again that went out of view. The Conductor looks at those of the staff. */
  #restore(post: PostRow, by: MemberRow): void {
    // When no member is found for the mark, there is no rank to compare, and anybody on the staff
    // may restore the post.
    const author = this.communities.roster.known(post.echo, post.pn);
    if (by.role !== "conductor" && author && !outranks(by, author)) throw new Refusal(403, "forbidden");
    const { store } = this.communities.zidure;
    store.run("UPDATE posts SET status = 'live' WHERE n = ?", post.n);
    // The counter in `posts.reports` stays as it is, and that is how `report` knows the staff has
    // decided. After three reports and a restore, the next one finds 3 + 1 above the single row
    // left, and the post stays live.
    store.run("DELETE FROM community_reports WHERE post = ?", post.n);
  }

  #block(community: string, mark: string, by: MemberRow, blocked: number | null): void {
    // Any mark of the member will do as target. The block is set on the member, so a change of
    // mark doesn't shake it off.
    const member = this.communities.roster.known(community, mark);
    if (member?.state !== "active") throw new Refusal(404, "not_member");
    if (!outranks(by, member)) throw new Refusal(403, "forbidden");
    this.communities.roster.set(member, { blocked });
  }
}

/** Reads a post, and refuses one that nobody could open. */
function readDraft(body: Given) {
  const text = (name: string) => body.textOrEmpty(name);
  const id = text("id");
  const sealed = text("sealed");
  const fc = text("fc");
  const og = text("og");
  const media = body.has("media") ? body.texts("media", mostMedia, 40) : [];
  if (sealed.length > longestSealed) throw new Refusal(400, "too_long");
  if (!isId(id) || !/^[\w-]+$/.test(sealed) || !isKey(fc)) throw new Refusal(400, "bad_body");
  // `#expectFits` looks up each id by itself and would find the same free file twice.
  if (new Set(media).size < media.length) throw new Refusal(400, "bad_media");
  // The commitment is returned in two shapes: `fc` as text for the row, where a report is later
  // compared with it, and `commitment` as bytes for the signed statement. Any form other than
  // "chapter" counts as a clip.
  return {
    id,
    sealed,
    fc,
    media,
    sig: text("sig"),
    parent: text("parent"),
    epoch: body.whole("epoch"),
    commitment: unb64u(fc),
    form: text("form") === "chapter" ? "chapter" : "clip",
    og: og.length <= longestTag ? og : "",
  };
}
