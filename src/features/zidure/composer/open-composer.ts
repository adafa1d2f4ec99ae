import type { V4Form } from "#records/zidure/form-limits.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { CommunityDraftOptions } from "../communities/composer/community-draft.ts";
import { v4PostPlaces } from "../communities/composer/post-places.ts";
import { echoesFormRoute } from "../front/routes.tsx";
import { showCreateHandle } from "../profiles/handle/show-create-handle.ts";
import type { EchoDraft } from "../state/v4-records.ts";
import type { PublicDraftOptions } from "./public-draft.ts";

const V4PublicComposer = lazyView(() => import("./public-composer.tsx"), "V4PublicComposer");
const V4CommunityComposer = lazyView(
  () => import("../communities/composer/community-composer.tsx"),
  "V4CommunityComposer",
);

interface ForACommunity {
  readonly form?: V4Form | undefined;
  /** The one that is chosen at first. */
  readonly communityId?: string | undefined;
  /** The post that is replied to. */
  readonly parent?: string | undefined;
  /** The user may say where it goes, though none is named. */
  readonly chooseCommunity?: boolean;
  /** It goes there and nowhere else. */
  readonly lockCommunity?: boolean;
}

/** Lets the user write a post: for a community that is named or chosen, or else in public. True when it was posted. */
export async function openV4Composer(
  here: Place,
  options: PublicDraftOptions & ForACommunity = {},
): Promise<boolean> {
  const { chooseCommunity = false, communityId, form, lockCommunity = true, parent, quote } = options;
  if (communityId !== undefined || chooseCommunity) {
    if (communityId === undefined && v4PostPlaces(here.app).length === 0) {
      showVelmuraSnack(here, "Join a community first — find one in Search.");
      return false;
    }
    const isLocked = communityId !== undefined && (lockCommunity || parent !== undefined);
    return openFor(here, { community: communityId ?? "", isLocked, parent, form });
  }
  return openInPublic(here, { form, quote });
}

/** Lets the user write on at what they have kept. True when it was posted. */
export async function openDraft(here: Place, { id: draft, target }: EchoDraft): Promise<boolean> {
  if (!target.startsWith("c:")) return openInPublic(here, { draft });
  const community = target.slice(2);
  return openFor(here, { community, isLocked: community !== "", draft });
}

async function openInPublic(here: Place, options: PublicDraftOptions): Promise<boolean> {
  if (!(await showCreateHandle(here)) || here.gone) return false;
  return (await echoesFormRoute<PublicDraftOptions, boolean>(here, V4PublicComposer, options)) === true;
}

async function openFor(here: Place, options: CommunityDraftOptions): Promise<boolean> {
  return (await echoesFormRoute<CommunityDraftOptions, boolean>(here, V4CommunityComposer, options)) === true;
}
