/*
 * Creates communities and lets their conductor change settings, avatar and banner. A community is
 * one row in echoes and one in communities, and #write fills the terms into both, for founding as
 * for later changes. Changes first go through the ask of Communities with a statement built from
 * the very values to be stored; founding has no member to ask yet, so it checks the signature
 * against the key that is sent along.
 */
import { b64u, toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { type CommunityTerms, communityStatements } from "#crypto/zidure/community-statements.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import { Answer, type Call, type Calls } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { pictureAnswer } from "../answers.ts";
import { isId, isKey } from "../ids.ts";
import { mostInFace, pictureIn } from "../media-types.ts";
import { handleForm } from "../profiles/profiles.ts";
import type { Communities } from "./communities.ts";
import { isBox, isWrap, termsOf } from "./terms.ts";

const mostInBanner = 400_000;

/** Founds communities, and changes how they present themselves. */
export class Founding {
  constructor(private readonly communities: Communities) {}

  readonly calls: Calls = {
    "GET /api/echo/{echo}": (call) => {
      const community = this.communities.community(call.part(0));
      // The lookup goes by id alone, so a hidden community is turned away here as if there were
      // none. The settings call still describes it to its conductor.
      if (community.hidden) throw new Refusal(404, "no_echo");
      return this.communities.describe(community);
    },

    "POST /api/echo/{echo}/settings": (call) => {
      // The terms are parsed before asking because the statement is built from them.
      const terms = termsOf(call.body);
      const { community } = this.communities.ask(call, { may: "conductor" }, (caller) =>
        communityStatements.settingsMessage(caller, terms),
      );
      this.communities.expectPresent(community, call.body);
      // Only the step from free to paid needs payments to be open; a community that is paid
      // already can change its prices without this check.
      if (terms.join === "paid" && !community.isPaid) this.communities.payments.expectOpen();
      // The row in community was read before this write and keeps the old values. The comparison
      // of the listing below depends on that, and the answer is therefore made from the id and not
      // from this row.
      this.#write(community.id, terms);
      // A key that anybody may have is none for a closed circle, and an open community has to publish one.
      if ((terms.listing === "hidden") !== (community.hidden === 1)) this.communities.needKey(community);
      return this.communities.describe(community.id);
    },

    "POST /api/echo/{echo}/avatar": (call) => {
      // The picture is read first since its hash goes into the statement. Taking the picture away
      // is stated with an empty text in place of the hash.
      const { bytes, version } = pictureOf(call, mostInFace);
      const { community } = this.#askForPicture(call, (id) =>
        communityStatements.avatarMessage(id, bytes ? toHex(sha256(bytes)) : ""),
      );
      // Version and bytes are set together, so both become null when the avatar is removed. The
      // avatar lies in echoes, the banner in communities.
      this.communities.zidure.store.run(
        "UPDATE echoes SET avatar = ?, picture = ? WHERE id = ?",
        version,
        bytes,
        community.id,
      );
      return { avatar: version };
    },

    "POST /api/echo/{echo}/banner": (call) => {
      const { bytes, version } = pictureOf(call, mostInBanner);
      const { community } = this.#askForPicture(call, (id) =>
        communityStatements.bannerMessage(id, bytes ? toHex(sha256(bytes)) : ""),
      );
      this.communities.zidure.store.run(
        "UPDATE communities SET banner = ?, banner_picture = ? WHERE id = ?",
        version,
        bytes,
        community.id,
      );
      return { banner: version };
    },

    "GET /api/echo/{echo}/banner": ({ parts: [id = ""] }) => {
      const sql = "SELECT banner_picture AS bytes FROM communities WHERE id = ? AND banner IS NOT NULL";
      const bytes = this.communities.zidure.store.get<{ bytes: Uint8Array }>(sql, id)?.bytes;
      if (!bytes) throw new Refusal(404, "not_found");
      return pictureAnswer(bytes);
    },
  };

  /**
   * The order of the checks matters. Form and signature come first, then the repeated request,
   * which gets its 201 again without new work or a count against the rate. Only a really new
   * community reaches the payments, work and rate checks, and nothing is stored before all of them
   * have passed.
   */
  found({ address, body }: Call): Answer {
    const { now, roster, zidure } = this.communities;
    const { relay, shelf, store } = zidure;
    const text = (name: string) => body.textOrEmpty(name);
    const id = text("id");
    const handle = text("handle");
    const mark = text("conductor_pub");
    const box = text("box");
    if (!isId(id) || !isKey(mark)) throw new Refusal(400, "bad_id");
    if (!handleForm.test(handle)) throw new Refusal(400, "bad_handle");
    if (isReservedName(handle)) throw new Refusal(400, "reserved");
    if (!isBox(box) || !isWrap(text("wrapped"))) throw new Refusal(400, "bad_box");
    const terms = termsOf(body);
    if (terms.topics.length === 0) throw new Refusal(400, "bad_topics");
    // The signature is checked with the mark from the same request, so it shows that the sender
    // holds the key that becomes the conductor. It covers id, handle, terms and box.
    zidure.expectSigned(mark, text("sig"), communityStatements.createMessage(id, handle, terms, box));
    const known = shelf.echo(id);
    // The answer was lost, and it is asked for again.
    if (known?.kind === "community" && known.conductor === mark)
      return new Answer(201, this.communities.describe(id));
    // Reached when the id belongs to something else or to another conductor, or when the handle is
    // in use under a different id.
    if (known || shelf.echoNamed(handle)) throw new Refusal(409, "taken");
    if (terms.join === "paid") this.communities.payments.expectOpen();
    zidure.expectWork(body.maybeObject("pow"));
    relay.rates.count(`profiles ${address}`, relay.limits.publicProfilesPerMinute);
    store.run(
      `INSERT INTO echoes (id, kind, handle, title, blurb, conductor, created)
        VALUES (?, 'community', ?, ?, ?, ?, ?)`,
      id,
      handle,
      terms.title,
      terms.blurb,
      mark,
      now,
    );
    // The first key of an open community was never published, so it needs another one before anybody posts.
    const isOpen = terms.listing === "open";
    // The empty rules are only a placeholder until #write runs. An open community starts with
    // rekey 1, a hidden one with 0.
    store.run("INSERT INTO communities (id, rules, rekey) VALUES (?, '', ?)", id, Number(isOpen));
    // #write only updates, so both rows have to be inserted before it.
    this.#write(id, terms);
    const conductor = { community: id, mark, box, role: "conductor", state: "active", since: now } as const;
    // The conductor has to be on the roster first, as wrap works on what add returns.
    roster.wrap(roster.add(conductor), 0, text("wrapped"));
    return new Answer(201, this.communities.describe(id));
  }

  /**
   * Shared by avatar and banner, which differ only in their statement. takeBody comes after ask,
   * so a call that ask refuses never gets that far.
   */
  #askForPicture(call: Call, statement: (community: string) => string) {
    const asker = this.communities.ask(call, { may: "conductor", proof: "signature" }, ({ community }) =>
      statement(community),
    );
    this.communities.zidure.relay.disk.takeBody(call);
    return asker;
  }

  /**
   * Replaces all terms at once: a price missing from them is stored as null, which removes it,
   * while 0 stays 0. Topics are joined by commas into one text.
   */
  #write(id: string, terms: CommunityTerms): void {
    const { store } = this.communities.zidure;
    const { adult, blurb, listing, month, once, rules, title, topics, year } = terms;
    store.run(
      "UPDATE echoes SET title = ?, blurb = ?, topics = ?, hidden = ?, adult = ? WHERE id = ?",
      title,
      blurb,
      topics.join(),
      Number(listing === "hidden"),
      Number(adult),
      id,
    );
    store.run(
      "UPDATE communities SET rules = ?, once = ?, month = ?, year = ? WHERE id = ?",
      rules,
      once ?? null,
      month ?? null,
      year ?? null,
      id,
    );
  }
}

/** The picture that is sent, with its version; nothing of either when the present one is to go. */
function pictureOf({ body }: Call, most: number): { bytes: Uint8Array | null; version: string | null } {
  // A missing or empty picture means removal and is no error.
  const given = body.textOrEmpty("b64");
  if (!given) return { bytes: null, version: null };
  const { bytes, type } = pictureIn(given, most);
  if (type !== "image/jpeg") throw new Refusal(400, "bad_image");
  // The version comes from the bytes alone, so sending the same picture again gives the same
  // version.
  return { bytes, version: b64u(sha256(bytes)).slice(0, 22) };
}
