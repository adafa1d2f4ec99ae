import { Family } from "#core/family.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { EchoText } from "#records/zidure/post-text.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { VoiceRef } from "#records/zidure/public-post.ts";
import { attempt } from "#ui/attempt.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { openPublicPost } from "../post-cards/open-post.ts";
import { openPostLink } from "../post-cards/open-post-link.ts";
import { openProfileLink } from "../profiles/open-profile-link.ts";
import { echoesAwareRoute } from "./routes.tsx";

const CommunityPage = lazyView(() => import("../communities/page/community-page.tsx"), "CommunityPage");
const OwnProfilePage = lazyView(() => import("../profiles/pages/own-profile-page.tsx"), "OwnProfilePage");
const V4VisitorProfile = lazyView(() => import("../profiles/pages/visitor-profile.tsx"), "V4VisitorProfile");
const VoiceProfileSheet = lazyView(
  () => import("../profiles/sheets/voice-profile-sheet.tsx"),
  "VoiceProfileSheet",
);
const VaroSheet = lazyView(() => import("../profiles/sheets/varo-sheet.tsx"), "VaroSheet");
const CommunityThread = lazyView(
  () => import("../communities/thread/community-thread.tsx"),
  "CommunityThread",
);
const FrequencyScreen = lazyView(() => import("../search/frequency-screen.tsx"), "FrequencyScreen");

/** What is known of a community before its page is opened. */
export interface KnownCommunity {
  readonly info?: CommunityInfo | undefined;
  /** The code or link by which it was found. */
  readonly invite?: string;
  /** To be opened as well, once it is there. */
  readonly post?: string | undefined;
}

/** What is known of a profile before its page is opened. */
export interface KnownVoice {
  /** Is shown until the profile is there. With an id, it is that one: somebody else may have taken the @handle since. */
  readonly seed?: VoiceRef | undefined;
  /** The echo in which the user has met them. */
  readonly met?: string | undefined;
  /** When somebody wrote the @handle that leads there. Whoever has taken it since isn't meant. */
  readonly writtenAt?: number | undefined;
}

/** Opens the pages to which posts lead that stand on these pages themselves: their cards couldn't import them. */
export class Ways extends Family {
  /** By an @handle, which may be the user's own. */
  openProfile(here: Place, handle: string, known: KnownVoice = {}): Promise<void> {
    const { myVoice } = this.app.zidure.profile;
    const { seed, writtenAt } = known;
    const isOwn = handle === myVoice?.handle && PublicEcho.isMeant(myVoice, { id: seed?.id, writtenAt });
    if (isOwn) return echoesAwareRoute(here, OwnProfilePage, {});
    return echoesAwareRoute(here, V4VisitorProfile, { handle, ...known });
  }

  /** Shows a profile to whoever comes from a chat: it lies above that as a sheet. */
  showProfile(here: Place, handle: string, known: KnownVoice = {}): Promise<void> {
    if (here.isPublic) return this.openProfile(here, handle, known);
    return showVelmuraModal(here, VoiceProfileSheet, { handle, ...known });
  }

  /** Says what a Varo is: a private one by its chat, or a public one. */
  showEcho(here: Place, about: { readonly chat?: string; readonly echo?: string }): Promise<void> {
    const { directory, follows, standings } = this.app.zidure;
    const { echo: id } = about;
    const echo =
      id === undefined
        ? undefined
        : (follows.attuned.get(id) ?? directory.echoDirectory.findLast((one) => one.id === id));
    if (echo?.kind === "voice") return this.showProfile(here, echo.handle, { seed: VoiceRef.of(echo) });
    if (id !== undefined) void standings.loadMyStanding(id);
    return showVelmuraModal(here, VaroSheet, about);
  }

  /** A public post with its replies. */
  openPost(here: Place, echo: string, post: string): Promise<void> {
    return openPublicPost(here, echo, post);
  }

  /** For members and for others. */
  openCommunity(here: Place, community: string, known: KnownCommunity = {}): Promise<void> {
    return echoesAwareRoute(here, CommunityPage, { community, ...known });
  }

  /** A post of a community with its replies. */
  openCommunityThread(here: Place, community: string, post: string): Promise<void> {
    return echoesAwareRoute(here, CommunityThread, { community, post });
  }

  /** All posts that carry a hashtag, however it was typed. Nothing opens for what can't be one. */
  async openFrequency(here: Place, typed: string): Promise<void> {
    const tag = EchoText.normTag(typed);
    if (tag) await echoesAwareRoute(here, FrequencyScreen, { tag });
  }

  /** Opens a link to a post or a profile here, where no browser is needed. False for any other address. */
  openShared(here: Place, address: string, writtenAt?: number): boolean {
    const { web } = this.app.program.build.hosts;
    const post = VelmuraPostLink.tryParse(address, web);
    const profile = VelmuraProfileLink.tryParse(address, web);
    if (post) void attempt(here, () => openPostLink(here, post));
    else if (profile) void openProfileLink(here, profile, { writtenAt });
    else return false;
    return true;
  }
}
