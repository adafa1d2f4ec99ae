/*
 * Builds the parts of the public side once and holds them, so that code anywhere can reach them
 * through the app, as the wallet does with `app.zidure.access` and `app.zidure.keys`. Fields are
 * set from top to bottom: the kept documents come first, because the parts below are handed them
 * while they are being built. Several parts share one document, and others get the app alone. The
 * two methods at the end keep nothing themselves and pass the app on to functions that decide.
 */
import { Door } from "#core/family.ts";
import { PublicActivity } from "./activity/public-activity.ts";
import { Standings } from "./activity/standings.ts";
import { VoiceInbox } from "./activity/voice-inbox.ts";
import { AdsBookings } from "./ads/bookings.ts";
import { Broadcasts } from "./ads/broadcasts.ts";
import { AdsPortal } from "./ads/portal.ts";
import { ChapterShelves } from "./chapters/chapter-shelves.ts";
import { Communities } from "./communities/communities.ts";
import { DraftFiles } from "./composer/draft-files.ts";
import { Drafts } from "./composer/drafts.ts";
import { EchoDirectory } from "./feeds/directory.ts";
import type { FeedItem } from "./feeds/feed-item.ts";
import { Feeds } from "./feeds/feeds.ts";
import { HomeFeeds } from "./feeds/home-feeds.ts";
import { Refreshes } from "./feeds/refreshes.ts";
import { wantsPost } from "./feeds/wants.ts";
import { FlashWays } from "./flashes/flash-ways.ts";
import { VoiceFlashes } from "./flashes/voice-flashes.ts";
import { Ways } from "./front/ways.ts";
import { ZidureFront } from "./front/zidure-front.ts";
import { PostFiles } from "./media/post-files.ts";
import { PublicPictures } from "./media/public-pictures.ts";
import { PublicUploads } from "./media/uploads.ts";
import { Notifications } from "./notifications/notifications.ts";
import { Hype } from "./posts/hype.ts";
import { Likes } from "./posts/likes.ts";
import { Moderation } from "./posts/moderation.ts";
import { PendingPosts } from "./posts/pending-posts.ts";
import { Posting } from "./posts/posting.ts";
import { PublicPosts } from "./posts/public-posts.ts";
import { Reposts } from "./posts/reposts.ts";
import { ShareCards } from "./posts/share-cards.ts";
import { PrivateVaros } from "./private-varos/private-varos.ts";
import { Appearance } from "./profiles/appearance.ts";
import { FollowLists } from "./profiles/follow-lists.ts";
import { Follows } from "./profiles/follows.ts";
import { MyProfile } from "./profiles/my-profile.ts";
import { Successions } from "./profiles/successions.ts";
import { Verification } from "./profiles/verification.ts";
import { SentRequests } from "./requests/asking/sent-requests.ts";
import { MetInZidure } from "./requests/met-in-zidure.ts";
import { ReceivedRequests } from "./requests/received-requests.ts";
import { Collections } from "./saved/collections.ts";
import { PublicSearch } from "./search/public-search.ts";
import { ZidureAccess } from "./service/zidure-access.ts";
import { type Acting, actingAs } from "./state/acting.ts";
import { EchoKeys } from "./state/echo-keys.ts";
import { EchoesV4 } from "./state/echoes-v4.ts";
import { Holdings } from "./state/holdings.ts";
import { KeptDocument } from "./state/kept-document.ts";
import { ReadingTokens } from "./state/reading-tokens.ts";
import { PostTexts } from "./text/post-texts.ts";
import { VelmShop } from "./wallet/velm-shop.ts";
import { Wallet } from "./wallet/wallet.ts";

/** The public side: people post there under a name or a mark, and nobody learns which account that is. */
export class Zidure extends Door {
  // These documents are read before the other parts look into them.
  readonly publicDocument = new KeptDocument(this.app, "public");
  /**
   * Shared by EchoesV4, Holdings, Wallet and Hype. The wallet alone keeps `wallet`, `wallets`,
   * `balance`, `loose` and `coins_due` in it, so a new field in any of the four needs a name that
   * none of the others uses.
   */
  readonly v4Document = new KeptDocument(this.app, "v4");
  readonly seenDocument = new KeptDocument(this.app, "seen");
  /** Drafts have a document of their own, since each letter writes it again. */
  readonly draftsDocument = new KeptDocument(this.app, "drafts");
  /**
   * Shared by VoiceInbox, ReceivedRequests and SentRequests, so it has to stay above all three.
   */
  readonly inboxDocument = new KeptDocument(this.app, "inbox");

  /**
   * The wallet makes its calls to the service through `velmApi` here, and the tests replace
   * methods on that same object to stop a phone in the middle of one.
   */
  readonly access = new ZidureAccess(this.app, this.publicDocument);
  /**
   * Without `echoSecret` from here the wallet counts as locked: it throws before it picks an id,
   * and so before any top-up or deposit is sent.
   */
  readonly keys = new EchoKeys(this.app);
  readonly tokens = new ReadingTokens(this.app, this.publicDocument);
  readonly profile = new MyProfile(this.app, this.publicDocument);
  readonly appearance = new Appearance(this.app, this.publicDocument);
  /**
   * A part that is given no document has to reach kept state through the app. It can't do so while
   * it is being built for parts further down, as those fields aren't set yet.
   */
  readonly verification = new Verification(this.app);
  readonly successions = new Successions(this.app);
  readonly follows = new Follows(this.app, this.publicDocument);
  readonly followLists = new FollowLists(this.app);
  readonly posts = new PublicPosts(this.app, this.publicDocument);
  readonly pending = new PendingPosts(this.app, this.publicDocument);
  readonly directory = new EchoDirectory(this.app, this.publicDocument);
  readonly feeds = new Feeds(this.app, this.publicDocument);
  readonly refreshes = new Refreshes(this.app);
  readonly draftFiles = new DraftFiles(this.app);
  readonly drafts = new Drafts(this.app, this.draftsDocument);
  readonly posting = new Posting(this.app);
  readonly moderation = new Moderation(this.app);
  readonly likes = new Likes(this.app);
  readonly reposts = new Reposts(this.app);
  readonly cards = new ShareCards(this.app);
  readonly pictures = new PublicPictures(this.app);
  readonly uploads = new PublicUploads(this.app);
  readonly files = new PostFiles(this.app);
  readonly texts = new PostTexts(this.app);
  readonly activity = new PublicActivity(this.app, this.publicDocument);
  readonly inbox = new VoiceInbox(this.app, this.inboxDocument);
  /**
   * Takes two documents, the inbox first. Both are KeptDocument, so the compiler may not notice if
   * they are swapped.
   */
  readonly requests = new ReceivedRequests(this.app, this.inboxDocument, this.publicDocument);
  readonly sentRequests = new SentRequests(this.app, this.inboxDocument);
  readonly met = new MetInZidure(this.app);
  readonly standings = new Standings(this.app);
  /**
   * Its `toJson` and `merge` also cover what the wallet keeps in the v4 document, so a backup
   * carries loose coins and coins that are due.
   */
  readonly v4 = new EchoesV4(this.app, this.v4Document, this.seenDocument);
  readonly holdings = new Holdings(this.app, this.v4Document);
  readonly communities = new Communities(this.app);
  /**
   * Registers its fields with the document while it is being built, but makes no id yet: that
   * happens when one is first needed, such as for a top-up.
   */
  readonly wallet = new Wallet(this.app, this.v4Document);
  /**
   * Gets no document. What is bought here ends up in the wallet's balance, by way of a code that
   * is redeemed there.
   */
  readonly shop = new VelmShop(this.app);
  readonly flashes = new VoiceFlashes(this.app);
  readonly flashWays = new FlashWays(this.app);
  readonly collections = new Collections(this.app);
  readonly search = new PublicSearch(this.app);
  readonly shelf = new ChapterShelves(this.app);
  readonly hype = new Hype(this.app, this.v4Document);
  readonly broadcasts = new Broadcasts(this.app, this.publicDocument);
  readonly portal = new AdsPortal(this.app);
  readonly bookings = new AdsBookings(this.app);
  readonly home = new HomeFeeds(this.app);
  readonly privateVaros = new PrivateVaros(this.app);
  readonly notifications = new Notifications(this.app);
  readonly front = new ZidureFront(this.app);
  readonly ways = new Ways(this.app);

  /** As whom the user acts in an echo: as their @handle, or as their mark there. Nothing without an identity. */
  as(echo: string, name: { readonly voice: boolean }): Acting | undefined {
    // Worked out anew on each call, so a caller that holds on to the result may have one from
    // before the identity changed.
    return actingAs(this.app, echo, name);
  }

  /** Whether the user wants to hear of a post, or has muted or blocked somebody who stands behind it. */
  wants(post: FeedItem): boolean {
    // No answer is kept here, so whoever holds a list of posts has to ask again after somebody is
    // muted or blocked.
    return wantsPost(this.app, post);
  }
}
