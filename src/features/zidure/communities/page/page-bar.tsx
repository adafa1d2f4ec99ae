/*
 * Keeps the controls of a community at hand above its banner while the page scrolls. It listens to
 * the scroller around it and, once the banner has passed beneath, gives itself a ground and the
 * community's name. Which capsules show depends on the view: the tools for staff, the search while
 * the posts aren't locked. Reloads go through the view, so the bar shows itself busy together with
 * the rest of the page.
 */
import { useEffect, useRef, useState } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { lazyView } from "#ui/lazy-view.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Capsule } from "../../elements/forms/v4-buttons.tsx";
import { V4AmberDot } from "../../elements/pages/amber-dot.tsx";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { useRefresh } from "../../elements/pages/refreshing.tsx";
import { echoesAwareRoute } from "../../front/routes.tsx";
import { CommunityBanner } from "../elements/community-banner.tsx";
import { openConductorTools } from "../tools/open-tools.ts";
import styles from "./community-page.module.css";
import { MoreCapsule } from "./more-capsule.tsx";
import type { CommunityView } from "./use-community.ts";

/**
 * The search is loaded when it is first needed, so the page itself opens without waiting for its
 * code.
 */
const CommunitySearch = lazyView(() => import("../thread/community-search.tsx"), "CommunitySearch");

interface PageBarProps {
  info: CommunityInfo;
  view: CommunityView;
}

/** What lies over the banner and stays there: with a ground and the name once the banner has left. */
export function PageBar({ info, view }: PageBarProps) {
  const here = usePlace();
  // Not every place can be left; without a way out there is no Back capsule.
  const { leave } = here;
  const refresh = useRefresh({ busy: view.loading, onRefresh: () => void attempt(here, view.reload) });
  const bar = useRef<HTMLDivElement>(null);
  const [scrolled, setScrolled] = useState(false);
  // Subscribes once, when the bar appears. That is enough because `follow` looks up the banner and
  // measures both heights anew with each scroll, so a changed height is taken into account.
  useEffect(() => {
    const scroller = bar.current?.closest("[data-scrolls]");
    // Outside a scroller marked with `data-scrolls` the bar stays in its first form.
    if (!scroller) return;
    const follow = () => {
      const banner = scroller.querySelector("[data-banner]")?.clientHeight ?? 0;
      // Switches when the banner's lower edge slides under the bar's: with a banner of 160 pixels
      // and a bar of 56, that is beyond a scroll of 104. A missing banner counts as 0, which makes
      // the bar appear scrolled from the top on.
      setScrolled(scroller.scrollTop > banner - (bar.current?.offsetHeight ?? 0));
    };
    // Passive, as `follow` never holds the scrolling back and the browser needn't wait for it.
    scroller.addEventListener("scroll", follow, { passive: true });
    return () => scroller.removeEventListener("scroll", follow);
  }, []);
  // The second banner and the name exist just while scrolled, since the header shows both itself
  // before that. The More capsule has no condition, because sharing and reporting are open to
  // non-members too.
  return (
    <div ref={bar} className={styles.bar} data-scrolled={scrolled} data-testid="v4-c-bar">
      <div className={styles.barGround} aria-hidden="true">
        {scrolled && <CommunityBanner info={info} />}
      </div>
      {leave && <V4Capsule icon="arrowBack" tip="Back" overMedia testId="v4-c-back" onTap={() => leave()} />}
      <span className={styles.barName}>
        {scrolled && (
          <Text verbatim maxLines={1} data-testid="v4-c-pill">
            {CommunityInfo.display(info)}
          </Text>
        )}
      </span>
      {view.staff && <ToolsCapsule community={info.id} />}
      <V4Capsule
        icon="refresh"
        tip="Refresh"
        overMedia
        busy={view.loading}
        testId="v4-c-refresh"
        onTap={refresh}
      />
      {!view.locked && (
        <V4Capsule
          icon="search"
          tip="Search this community"
          overMedia
          testId="v4-c-search"
          onTap={() => void echoesAwareRoute(here, CommunitySearch, { community: info.id })}
        />
      )}
      <MoreCapsule info={info} mine={view.mine} reload={view.reload} />
      <V4HomeMark badge testId="v4-c-home" />
    </div>
  );
}

/** Leads the staff to their tools, and tells when somebody waits to be let in. */
function ToolsCapsule({ community }: { community: string }) {
  const here = usePlace();
  // Looks the membership up by its id in the app's own records, so the dot follows requests that
  // come in without a reload of the page. No membership, or a count of 0, gives no dot; 1 and 5
  // give the same one.
  const waits = useApp(({ zidure }) => {
    const mine = zidure.communities.memberships.mine.get(community);
    return mine !== undefined && mine.pendingRequests > 0;
  });
  const capsule = (
    <V4Capsule
      icon="build"
      tip="Conductor Tools"
      overMedia
      testId="v4-c-tools"
      onTap={() => void openConductorTools(here, community)}
    />
  );
  // The dot is laid around the same capsule, so tapping it leads to the tools either way.
  return waits ? <V4AmberDot on={capsule} large testId="v4-c-tools-dot" /> : capsule;
}
