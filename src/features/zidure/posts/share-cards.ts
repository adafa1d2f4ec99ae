import { Family } from "#core/family.ts";
import type { Rectangle } from "#platform/platform.ts";
import { clip, type LinkPreview, maxPreviewImage, shortened } from "#records/cards/link-preview.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { WaveCard } from "#records/zidure/public-post.ts";
import { addresses, mediaIds } from "../service/echo-api.ts";

const picturePatience = 8000;
const postWidth = 480;
const profileSize = 192;
const longestTitle = 120;
const longestText = 220;

/** What a chat shows of a public post or profile that somebody shares there. */
export class ShareCards extends Family {
  /** For a link that leads into the public side; undefined at once for any other. */
  cardBehind(link: string): Promise<LinkPreview | undefined> | undefined {
    const host = this.app.program.build.hosts.web;
    const post = VelmuraPostLink.tryParse(link, host);
    const profile = VelmuraProfileLink.tryParse(link, host);
    const card = post ? this.#postBehind(post) : profile && this.#cardOf(profile.handle);
    // The user may have written it in another way, and a card belongs to the link in its text.
    return card?.then((found) => found && { ...found, url: link });
  }

  async postCard(card: WaveCard): Promise<LinkPreview> {
    const { echo, post } = card;
    const host = this.app.program.build.hosts.web;
    const video = post.media.some(mediaIds.isVideo);
    const source = post.media.find((id) => !mediaIds.isAudio(id));
    const shown = source && mediaIds.isVideo(source) ? mediaIds.posterOf(source) : source;
    const signed = WaveCard.signedBy(card);
    return {
      url: VelmuraPostLink.toWebUri({ echoId: echo.id, postId: post.id, video, community: false }, host),
      host,
      title: signed ? `${signed} on Velmura` : "A post on Velmura",
      description: shortened(post.body.trim(), longestText),
      image: shown ? await this.#image(addresses.media(echo.id, shown), postCardImage) : undefined,
    };
  }

  async profileCard(echo: PublicEcho): Promise<LinkPreview> {
    const { handle, pav, title } = echo;
    const host = this.app.program.build.hosts.web;
    const image = echo.avatar
      ? await this.#image(addresses.avatar(echo.id, echo.avatar), profileCardImage)
      : undefined;
    const blurb = echo.blurb.replace(/\s+/g, " ").trim();
    return {
      url: VelmuraProfileLink.toWebUri({ handle, avatar: pav }, host, { withAvatar: !image }),
      host,
      title: clip(title.trim() || `@${handle}`, longestTitle),
      description: clip(blurb ? `@${handle} · ${blurb}` : `@${handle}`, longestText),
      image,
    };
  }

  async #cardOf(handle: string): Promise<LinkPreview | undefined> {
    const { voice } = await this.app.zidure.profile.voiceByHandle(handle);
    return voice && this.profileCard(voice);
  }

  /** Nothing for a post that can't be had. */
  async #postBehind({ echoId, postId }: VelmuraPostLink): Promise<LinkPreview | undefined> {
    const { posts } = this.app.zidure;
    const atHand = () => {
      const echo = posts.publicEchoOf(echoId);
      const post = posts.find(echoId, postId);
      return echo && post && { echo, post };
    };
    let card = atHand();
    if (!card)
      try {
        if (await posts.readPublicThread(echoId, { postId })) return undefined;
        card = atHand();
      } finally {
        posts.endPublicRead(echoId);
      }
    return card && !card.post.removed ? this.postCard(card) : undefined;
  }

  /** A card is of use without its picture. */
  async #image(address: string | undefined, draw: Drawing): Promise<Picture | undefined> {
    const { clock, program, zidure } = this.app;
    try {
      const picture = await clock.within(picturePatience, () => zidure.pictures.picture(address));
      if (!picture) return undefined;
      const { pictures } = program.platform;
      for (const { part, quality, size } of draw(readPictureHeader(picture) ?? { width: 1, height: 1 })) {
        const jpeg = await pictures.cropped(picture, part, { type: "image/jpeg", quality, size });
        if (jpeg.length <= maxPreviewImage) return admitPicture(jpeg, "card");
      }
    } catch {
      // The picture came too late, or there is no window to draw it in.
    }
    return undefined;
  }
}

type Size = Pick<Rectangle, "height" | "width">;
type Drawing = (source: Size) => { part: Rectangle; size: Size; quality: number }[];

/** As wide as it is, up to a limit; of one that is too tall, the middle. The first that is small enough counts. */
export function postCardImage({ height, width }: Size): ReturnType<Drawing> {
  const wide = Math.min(width, postWidth);
  const scale = wide / width;
  const high = Math.min(Math.round(height * scale), Math.round((wide * 5) / 4));
  const part = {
    x: 0,
    y: Math.max(0, (height - high / scale) / 2),
    width,
    height: Math.min(height, high / scale),
  };
  const size = { width: wide, height: high };
  const half = { width: Math.floor(wide / 2), height: Math.round(high / 2) };
  return [...[78, 66, 54, 42].map((quality) => ({ part, size, quality })), { part, size: half, quality: 60 }];
}

/** The middle square. */
export function profileCardImage({ height, width }: Size): ReturnType<Drawing> {
  const side = Math.min(width, height);
  const part = {
    x: Math.floor((width - side) / 2),
    y: Math.floor((height - side) / 2),
    width: side,
    height: side,
  };
  const size = { width: profileSize, height: profileSize };
  return [82, 70, 58].map((quality) => ({ part, size, quality }));
}
