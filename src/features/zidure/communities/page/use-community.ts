import { useCallback, useEffect, useRef, useState } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import type { KnownCommunity } from "../../front/ways.ts";

/** What the page of a community shows, by who looks at it. */
export interface CommunityView {
  readonly info: CommunityInfo | undefined;
  readonly mine: Membership | undefined;
  /** Whose posts are shown: the user's own membership, or what visitors see. */
  readonly reading: Membership | undefined;
  /** The user reads as a member. */
  readonly reads: boolean;
  readonly staff: boolean;
  readonly locked: boolean;
  readonly loading: boolean;
  /** Why its posts couldn't be fetched. */
  readonly problem: string | undefined;
  reload(): Promise<void>;
}

/** Fetches a community when its page is opened, and follows it from then on. */
export function useCommunity(id: string, { info: known }: KnownCommunity): CommunityView {
  const app = useAppState();
  const { memberships, reading } = app.zidure.communities;
  const [{ loading, notOpen, problem }, setState] = useState<Loaded>({ loading: true });
  const left = useRef(false);
  const latestKnown = useRef(known);

  const reload = useCallback(async () => {
    setState((before) => ({ ...before, loading: true }));
    reading.beginAgain(id);
    const answer = await load();
    if (!left.current) setState({ ...answer, loading: false });

    async function load(): Promise<Omit<Loaded, "loading">> {
      const mine = memberships.mine.get(id);
      if (mine && Membership.isActive(mine)) {
        const problem = await reading.refreshCommunity(id, { anew: true });
        memberships.markCommunityRead(id);
        return { problem };
      }
      // The user may have been let in meanwhile.
      const refusal = mine && (await reading.refreshCommunity(id, { anew: true }));
      if (memberships.readsAsMember(id)) return {};
      const found = memberships.visited.get(id)?.info ?? latestKnown.current;
      const info = memberships.communityOf(id)?.info ?? found;
      // What is kept of a former membership may be older than what the user has found since.
      const hasOpened = mine?.state === "removed" && found && !CommunityInfo.isHidden(found);
      if (info && CommunityInfo.isHidden(info) && !hasOpened) return { problem: refusal };
      const { code, error } = await reading.visit(id);
      return code === "not_open" ? { notOpen: true } : { problem: error };
    }
  }, [id, memberships, reading]);

  useEffect(() => {
    left.current = false;
    app.aside("community_read_fail", reload());
    return () => {
      left.current = true;
    };
  }, [app, reload]);

  const view = useApp(() => {
    const mine = memberships.mine.get(id);
    const reads = memberships.readsAsMember(id);
    const info = memberships.communityOf(id)?.info ?? known;
    const isExclusive = info !== undefined && CommunityInfo.isHidden(info);
    const shown = reads ? mine : isExclusive ? undefined : memberships.visited.get(id);
    return {
      info,
      mine,
      // The membership is changed in place.
      rev: mine?.rev,
      reads,
      reading: shown,
      staff: reads && mine !== undefined && Membership.isStaff(mine),
      locked: !reads && (isExclusive || notOpen === true),
    };
  });
  return { ...view, loading, problem, reload };
}

interface Loaded {
  readonly loading: boolean;
  /** The service lets no visitors in. */
  readonly notOpen?: boolean;
  readonly problem?: string | undefined;
}
