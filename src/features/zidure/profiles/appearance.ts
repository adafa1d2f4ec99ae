/*
 * Publishes how the user looks: the picture of an echo they conduct, and in single echoes a photo
 * or a mark from the pack. These operations take the user's key for the echo, sign the change,
 * send it and then load the posts again, so that the new look shows. They resolve to undefined on
 * success and to a text for the user on refusal. The versions of the user's photos are kept in the
 * document, and follow both the relay's answers and the posts that come in.
 */
import { asText } from "#core/json.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { type EchoPost, PnPhoto } from "#records/zidure/public-post.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { notOnline, noVoice, refusalText, switchedOff } from "../service/refusal-texts.ts";
import { Keeper } from "../state/kept-document.ts";
import { mapOf } from "../state/kept-forms.ts";

/**
 * In bytes, before encoding. Exactly 150,000 still passes.
 */
const mostInFace = 150_000;

const tooLarge = "That picture is too large after resizing — try another.";
const onlyConductor = "Only the Conductor can set the picture.";
const ofPictures = {
  too_big: "That picture is too large — try another.",
  bad_image: "That file is not a picture we can use.",
};

/** How the user and their echoes look in public. Operations give what went wrong, if anything did. */
export class Appearance extends Keeper {
  /** The versions of the user's photos, by the echo that each is for. */
  readonly #photos = this.document.keep("pn_photo", mapOf(asText));

  /** The picture of the user's own @handle. */
  async setVoicePhoto(picture: Uint8Array): Promise<string | undefined> {
    const { follows, profile } = this.app.zidure;
    const { myVoice } = profile;
    if (!myVoice) return noVoice;
    // setPublicAvatar finds the echo in attuned and would answer notOnline without it, so the
    // user's own profile is entered there first.
    if (!follows.attuned.has(myVoice.id)) follows.ownProfileMade(myVoice);
    const refusal = await this.setPublicAvatar(myVoice.id, picture);
    // The text serves as the signal here: setPublicAvatar returns this very constant, so the
    // comparison holds only as long as both use it.
    if (refusal === onlyConductor)
      return "This relay does not take a photo for a profile yet — your mark is shown instead.";
    if (!refusal) this.app.log("echo", "voice_photo_set");
    return refusal;
  }

  /** The picture of an echo that the user conducts. */
  async setPublicAvatar(id: string, picture: Uint8Array): Promise<string | undefined> {
    const { activity, follows, posts } = this.app.zidure;
    const echo = follows.attuned.get(id);
    const key = this.app.zidure.as(id, { voice: false });
    if (!echo || !key) return notOnline;
    if (!activity.isConductorOf(echo)) return onlyConductor;
    if (picture.length > mostInFace) return tooLarge;
    // The signature covers the raw bytes, and the encoding for the body comes after it.
    const sig = EchoPublicCrypto.sign(key.pair, EchoPublicCrypto.avatarMessage(id, picture));
    try {
      await key.api.setAvatar(id, { b64: b64u(picture), by: key.pub, sig });
    } catch (error) {
      // The relay's forbidden gives the same text as the check above, so callers get one answer
      // whichever side refuses.
      const refusals = { ...ofPictures, forbidden: onlyConductor };
      return refusalText(this.app, error, refusals, (code) => `Could not set the picture (${code}).`);
    }
    this.app.log("echo", "avatar_set");
    await posts.loadPublicPosts(id);
    return undefined;
  }

  /** The user's photo in one echo. Without bytes it is removed. */
  async setMyEchoPhoto(id: string, photo: Uint8Array): Promise<string | undefined> {
    const key = this.app.zidure.as(id, { voice: false });
    if (!key) return notOnline;
    if (photo.length > mostInFace) return tooLarge;
    // An empty photo is signed and sent like any other, which is how a removal reaches the relay.
    const sig = EchoPublicCrypto.sign(key.pair, EchoPublicCrypto.pnPhotoMessage(id, photo));
    const body = { pn: key.pub, b64: b64u(photo), sig };
    try {
      // The relay's answer decides what is kept: a version replaces the old one, undefined clears
      // it.
      const version = await key.ask((api, token) => api.setPnPhoto(id, token, body));
      this.setMyPnPhoto(id, version);
      this.app.log("echo", "pn_photo", { set: version !== undefined });
    } catch (error) {
      const notYet = "This relay does not take a photo for a wave-mark yet.";
      const refusals = {
        ...ofPictures,
        offline: notOnline,
        muted: "The Conductor has muted you here.",
        retired: "Your wave-mark here has moved — open it again.",
        not_found: notYet,
        photo_404: notYet,
        echoes_closed: switchedOff,
      };
      return refusalText(this.app, error, refusals, (code) => `Could not set the photo (${code}).`);
    }
    await this.app.zidure.posts.loadPublicPosts(id);
    return undefined;
  }

  /** The user's face from the pack, in one echo. */
  async setMyEchoAvatar(id: string, code: string): Promise<string | undefined> {
    const key = this.app.zidure.as(id, { voice: false });
    if (!key) return notOnline;
    const sig = EchoPublicCrypto.sign(key.pair, EchoPublicCrypto.pnAvatarMessage(id, code));
    const body = { pn: key.pub, code, sig };
    try {
      const set = await key.ask((api, token) => api.setPnAvatar(id, token, body));
      // Standings get what the relay answered, not the code that was asked for.
      this.app.zidure.standings.avatarChanged(id, set);
      this.app.log("echo", "pn_avatar", { set: set !== undefined });
    } catch (error) {
      const refusals = {
        bad_code: "That mark is not in the pack.",
        offline: notOnline,
        echoes_closed: switchedOff,
      };
      return refusalText(this.app, error, refusals, (code) => `Could not set the mark (${code}).`);
    }
    await this.app.zidure.posts.loadPublicPosts(id);
    return undefined;
  }

  /** What an echo that the user conducts is about. */
  async setPublicTopics(id: string, topics: readonly string[]): Promise<string | undefined> {
    // Only normalized codes count, and if none is left nothing is sent. Several go out as one
    // target, such as "food,tech".
    const codes = EchoTopics.normalize(topics);
    if (codes.length === 0) return "Pick at least one topic.";
    return this.app.zidure.moderation.moderatePublic(id, "topics", { target: codes.join(",") });
  }

  /**
   * Put together at each call from the user's current key in the echo and the kept version; either
   * may be undefined.
   */
  myPnPhotoIn(echo: string): PnPhoto | undefined {
    return PnPhoto.of(echo, this.app.zidure.keys.in(echo)?.pub, this.#photos.value.get(echo));
  }

  /** The service shows the photo with each of the user's posts, also one that another device has set. */
  learnMyPnPhoto(echo: string, posts: readonly EchoPost[]): void {
    const { keys } = this.app.zidure;
    const key = keys.in(echo)?.pub;
    if (!key || keys.isMyVoiceKey(key)) return;
    // The first post of the user that isn't removed decides. If it has no pph, the kept version is
    // cleared; if there is no such post, nothing changes.
    const mine = posts.find(({ pn, removed }) => pn === key && !removed);
    if (mine) this.setMyPnPhoto(echo, mine.pph);
  }

  setMyPnPhoto(echo: string, version: string | undefined): void {
    // Undefined and an empty version count as the same. Leaving early when nothing differs spares
    // a save and an announced change each time learnMyPnPhoto brings the version already known.
    if ((this.#photos.value.get(echo) ?? "") === (version ?? "")) return;
    if (version) this.#photos.value.set(echo, version);
    else this.#photos.value.delete(echo);
    this.document.save();
    this.app.changed();
  }
}
