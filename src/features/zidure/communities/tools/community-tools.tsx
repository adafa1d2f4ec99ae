/*
 * Draws the list of tools for running one community and opens the tool that is tapped. The rows
 * come from one fixed table, where each entry carries its own function for opening its page. Two
 * sources feed the screen: a fetch that refreshes the member's standing and then counts reported
 * posts, and the app's state, which tells the member's role and the open join requests. The role
 * decides which rows are kept, and the two counts become badges on the rows that name them.
 */
import { Fragment, type ReactNode } from "react";
import { Membership } from "#records/zidure/communities/membership.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Count } from "../../elements/forms/choosers.tsx";
import { V4Hairline } from "../../elements/forms/rules.tsx";
import { echoesAwareRoute } from "../../front/routes.tsx";
import { ToolPage } from "../elements/tool-page.tsx";
import { showCreateCommunity } from "../founding/show-create-community.ts";
import { openCommunitySettings } from "../settings/open-settings.ts";
import { reportedPosts } from "../staff/reported-posts.ts";
import { Earnings } from "./earnings.tsx";
import { InviteCodes } from "./invite-codes.tsx";
import { InviteLink } from "./invite-link.tsx";
import { JoinRequests } from "./join-requests.tsx";
import { People } from "./people.tsx";
import { Reports } from "./reports.tsx";
import { ToolRow } from "./tool-row.tsx";
import styles from "./tools.module.css";
import { useFetched } from "./use-fetched.ts";

/**
 * Taken from the second parameter of openCommunitySettings, so a page name that the function
 * doesn't accept fails type checking in the table below.
 */
type SettingsPage = Parameters<typeof openCommunitySettings>[1];

/**
 * One row of the list. The name is the row's title, its React key and the source of its test id,
 * so two tools in a section must not share one.
 */
interface Tool {
  readonly name: string;
  readonly icon: IconName;
  /** For the Conductor alone. */
  readonly own?: true;
  /** What waits behind it. */
  readonly counts?: "requests" | "reports";
  /**
   * The result is dropped by the row that calls it, so an opener may return a route, a promise or
   * nothing.
   */
  open(here: Place, community: string): unknown;
}

/**
 * These three helpers are called while the table is built and return the function that a tap runs
 * later. This one suits pages that need nothing but the community.
 */
const page = (Page: (props: { community: string }) => ReactNode) => (here: Place, community: string) =>
  echoesAwareRoute(here, Page, { community });
/**
 * Approved and banned people share one page; the flag fixed here tells it which of them to show.
 */
const people = (banned: boolean) => (here: Place, community: string) =>
  echoesAwareRoute(here, People, { community, banned });
/**
 * The page comes before the community in the call, while the returned function gets the community
 * second.
 */
const settings = (page: SettingsPage) => (here: Place, community: string) =>
  openCommunitySettings(here, page, community);

/** All tools, in their order. A feature adds its row. */
const sections: readonly (readonly [title: string, tools: readonly Tool[]])[] = [
  [
    "People",
    [
      { name: "Requests", icon: "howToReg", counts: "requests", open: page(JoinRequests) },
      { name: "Approved Users", icon: "groups", open: people(false) },
      { name: "Banned Users", icon: "block", open: people(true) },
    ],
  ],
  [
    "Settings",
    [
      { name: "Appearance", icon: "palette", own: true, open: settings("appearance") },
      { name: "Description", icon: "description", own: true, open: settings("description") },
      { name: "Community Type", icon: "lockOpen", own: true, open: settings("type") },
      { name: "Rules", icon: "gavel", own: true, open: settings("rules") },
      {
        name: "Title, topics and 18+",
        icon: "edit",
        own: true,
        // Title, topics and 18+ have no settings page of their own here: the flow that founds a
        // community is opened with the community to edit.
        open: (here, community) => showCreateCommunity(here, { edit: community }),
      },
    ],
  ],
  [
    "Moderation",
    [
      { name: "Reports", icon: "flag", counts: "reports", open: page(Reports) },
      { name: "Invite link", icon: "link", open: page(InviteLink) },
      { name: "Invite codes", icon: "key", own: true, open: page(InviteCodes) },
      { name: "Earnings", icon: "accountBalanceWallet", own: true, open: page(Earnings) },
    ],
  ],
];

/** All that the staff of a community runs it with, and what waits for them there. */
export function CommunityTools({ community }: { community: string }) {
  const here = usePlace();
  const lang = useLang();
  const { reading, staff } = here.app.zidure.communities;
  // The value is undefined until the first fetch has ended, and the default of 0 keeps the badge
  // away until then.
  const {
    busy,
    reload,
    value: reports = 0,
  } = useFetched(async () => {
    // The standing is refreshed first, and the reports are asked for whatever came of it. The
    // fetch may outlast the page, so the outcome is told only while the place is still there.
    const refusal = await reading.refreshStanding(community);
    if (!here.gone) tellOutcome(here, refusal);
    const reports = await staff.staffList(community, "reports");
    // Where no list came, there is nothing to count and the missing value is passed on; undefined
    // then falls back to 0 above.
    return reports && reportedPosts(reports).length;
  });
  // Read from the app's state and not from the fetch, so role and requests can show before the
  // fetch ends. Someone without a membership is neither member nor Conductor. Requests in another
  // state than "requested" are left out of the count.
  const { conducts, isMember, requests } = useApp(({ zidure: { communities } }) => {
    const mine = communities.memberships.mine.get(community);
    return {
      conducts: mine !== undefined && Membership.isConductor(mine),
      isMember: mine !== undefined,
      requests: communities.staff.requestsOf(community).filter(({ state }) => state === "requested").length,
    };
  });
  // The keys must match the words allowed in a tool's counts field, as the rows look their number
  // up by that word.
  const counts = { requests, reports };
  // Without a membership no section is shown, and the page keeps just its title and its refresh.
  const shown = isMember
    ? sections.flatMap(([title, tools]) => {
        // A Conductor keeps all rows, others those without the own mark. For them all five rows of
        // "Settings" drop out, so the section is left out whole instead of leaving a bare heading.
        // "Moderation" keeps Reports and Invite link.
        const usable = tools.filter(({ own }) => conducts || !own);
        return usable.length > 0 ? [{ title, tools: usable }] : [];
      })
    : [];
  // The index counts the sections that are shown, so no line stands above the first one. Test ids
  // turn each run of other characters into one dash: "Title, topics and 18+" gives
  // "v4-tools-title-topics-and-18-", with a dash at the end.
  return (
    <ToolPage title="Conductor Tools" refresh={{ busy, onRefresh: reload }}>
      {shown.map(({ title, tools }, index) => (
        <Fragment key={title}>
          {index > 0 && <V4Hairline />}
          <Text verbatim as="h2" className={styles.heading}>
            {lang.tx(title).toUpperCase()}
          </Text>
          {tools.map(({ name, icon, counts: counted, open }) => (
            <ToolRow
              key={name}
              leading={<Icon name={icon} />}
              title={name}
              after={counted && counts[counted] > 0 && <V4Count count={counts[counted]} />}
              onTap={() => void open(here, community)}
              testId={`v4-tools-${name.toLowerCase().replace(/\W+/g, "-")}`}
            />
          ))}
        </Fragment>
      ))}
    </ToolPage>
  );
}
