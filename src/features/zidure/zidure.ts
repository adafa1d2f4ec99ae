import { Door } from "#core/family.ts";
import { PublicActivity } from "./activity/public-activity.ts";
import { Standings } from "./activity/standings.ts";
import { VoiceInbox } from "./activity/voice-inbox.ts";
import { EchoDirectory } from "./feeds/directory.ts";
import { Feeds } from "./feeds/feeds.ts";
import { Refreshes } from "./feeds/refreshes.ts";
import { PostFiles } from "./media/post-files.ts";
import { PublicPictures } from "./media/public-pictures.ts";
import { PublicUploads } from "./media/uploads.ts";
import { Hype } from "./posts/hype.ts";
import { Likes } from "./posts/likes.ts";
import { Moderation } from "./posts/moderation.ts";
import { Posting } from "./posts/posting.ts";
import { Reposts } from "./posts/reposts.ts";
import { ShareCards } from "./posts/share-cards.ts";
import { Appearance } from "./profiles/appearance.ts";
import { FollowLists } from "./profiles/follow-lists.ts";
import { Follows } from "./profiles/follows.ts";
import { MyProfile } from "./profiles/my-profile.ts";
import { Successions } from "./profiles/successions.ts";
import { Verification } from "./profiles/verification.ts";
import { ZidureAccess } from "./service/zidure-access.ts";
import { EchoKeys } from "./state/echo-keys.ts";
import { EchoesV4 } from "./state/echoes-v4.ts";
import { Holdings } from "./state/holdings.ts";
import { KeptDocument } from "./state/kept-document.ts";
import { ReadingTokens } from "./state/reading-tokens.ts";
import { PendingPosts } from "./threads/pending-posts.ts";
import { PublicPosts } from "./threads/public-posts.ts";

/** The public side: people post there under a name or a mark, and nobody learns which account that is. */
export class Zidure extends Door {
  // They are read before the others look into them.
  readonly publicDocument = new KeptDocument(this.app, "public");
  readonly v4Document = new KeptDocument(this.app, "v4");
  readonly seenDocument = new KeptDocument(this.app, "seen");
  readonly inboxDocument = new KeptDocument(this.app, "inbox");

  readonly access = new ZidureAccess(this.app, this.publicDocument);
  readonly keys = new EchoKeys(this.app);
  readonly tokens = new ReadingTokens(this.app, this.publicDocument);
  readonly profile = new MyProfile(this.app, this.publicDocument);
  readonly appearance = new Appearance(this.app, this.publicDocument);
  readonly verification = new Verification(this.app);
  readonly successions = new Successions(this.app);
  readonly follows = new Follows(this.app, this.publicDocument);
  readonly followLists = new FollowLists(this.app);
  readonly posts = new PublicPosts(this.app, this.publicDocument);
  readonly pending = new PendingPosts(this.app, this.publicDocument);
  readonly directory = new EchoDirectory(this.app, this.publicDocument);
  readonly feeds = new Feeds(this.app, this.publicDocument);
  readonly refreshes = new Refreshes(this.app);
  readonly posting = new Posting(this.app);
  readonly moderation = new Moderation(this.app);
  readonly likes = new Likes(this.app);
  readonly reposts = new Reposts(this.app);
  readonly cards = new ShareCards(this.app);
  readonly pictures = new PublicPictures(this.app);
  readonly uploads = new PublicUploads(this.app);
  readonly files = new PostFiles(this.app);
  readonly activity = new PublicActivity(this.app, this.publicDocument);
  readonly inbox = new VoiceInbox(this.app, this.inboxDocument);
  readonly standings = new Standings(this.app);
  readonly v4 = new EchoesV4(this.app, this.v4Document, this.seenDocument);
  readonly holdings = new Holdings(this.app, this.v4Document);
  readonly hype = new Hype(this.app, this.v4Document);
}
