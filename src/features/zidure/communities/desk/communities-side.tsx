/*
 * Draws the side column with up to three cards: the user's active communities, their private
 * Varos, and communities from the directory that they could join. The lists come from app state
 * through `useApp`, and the directory is refreshed when the column appears. Every tap takes the
 * same way: the communities area first goes back to its start, and only then does the chosen page
 * open. The last two cards are left out when they would be empty, while the first stays, because
 * it also holds the buttons for invite codes and for founding.
 */
import { type ReactNode, useEffect } from "react";
import { revOf } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { useApp } from "#ui/app-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { areaOf, publicTabs } from "../../front/zidure-front.ts";
import { openVaro } from "../../private-varos/open-varo.ts";
import { useVaros, VaroRow } from "../../private-varos/varo-row.tsx";
import { CommunityAvatar } from "../elements/community-avatar.tsx";
import { showCreateCommunity } from "../founding/show-create-community.ts";
import { byMembers, listedCommunities } from "../lists/listed.ts";
import { narrowed } from "../lists/narrowed.ts";
import { openCommunitiesList } from "../lists/open-lists.ts";
import { enterInviteToJoin } from "../page/codes.ts";
import styles from "./desk.module.css";

/**
 * With six suggestions, four rows and "See all" are shown. With exactly four the button is left
 * out, as it would add nothing.
 */
const mostSuggested = 4;

/** The user's communities and others, beside what is posted in them. Each opens in the column there. */
export function V4CommunitiesSide() {
  const here = usePlace();
  const { communities, directory, front, ways } = here.app.zidure;
  // `void` drops the promise, because an effect may return nothing but its cleanup function.
  useEffect(() => void directory.refreshEchoDirectory(), [directory]);
  const { mine } = communities.memberships;
  // The result isn't used. The call is there to draw the column again when the revision of a
  // membership changes.
  useApp(() => revOf([...mine.values()]));
  const active = useApp(() => [...mine.values()].filter(Membership.isActive));
  const echoes = useApp(() => directory.echoDirectory);
  // Built from active memberships only, so a community whose membership is no longer active can
  // appear under "Discover" again. Active ones never stand in both cards.
  const joined = new Set(active.map(({ id }) => id));
  // `filter` makes a new array, so sorting in place leaves the directory's own list in its order.
  const suggested = listedCommunities(echoes)
    .filter(({ id }) => !joined.has(id))
    .sort(byMembers);

  const varos = useVaros();
  // While this holds, only "Start a community" is disabled; the rows and the invite code can still
  // be pressed.
  const writes = useApp(() => front.writesIn(publicTabs.communities));

  // Opens nothing unless `backToStart` answers true, so a page that wouldn't close stays in front.
  // `open` is a function and not a promise, because the new page must not begin to open before
  // that answer.
  const openAnew = async (open: () => Promise<void>) => {
    if (await here.app.pages.backToStart(areaOf(publicTabs.communities))) await open();
  };
  return (
    <div className={styles.side}>
      <Card title="Your communities" testId="v4-side-joined">
        {active.length === 0 && (
          <Text as="p" className={styles.none}>
            You have not joined a community yet.
          </Text>
        )}
        {narrowed(active, "", []).map(({ id, info }) => (
          <Row
            key={id}
            info={info}
            testId={`v4-side-${id}`}
            onTap={() => openAnew(() => ways.openCommunity(here, id))}
          />
        ))}
        <button type="button" className={styles.all} onClick={() => openAnew(() => enterInviteToJoin(here))}>
          <Text>Enter an invite code</Text>
        </button>
        <button
          type="button"
          className={styles.all}
          disabled={writes}
          onClick={() => openAnew(() => showCreateCommunity(here))}
        >
          <Text>Start a community</Text>
        </button>
      </Card>
      {varos.length > 0 && (
        <Card title="Private Varos" testId="v4-side-varos">
          {varos.map((varo) => (
            <VaroRow key={varo.chat} varo={varo} onTap={() => openAnew(() => openVaro(here, varo.chat))} />
          ))}
        </Card>
      )}
      {suggested.length > 0 && (
        <Card title="Discover" testId="v4-side-discover">
          {suggested.slice(0, mostSuggested).map((info) => (
            <Row
              key={info.id}
              info={info}
              testId={`v4-side-more-${info.id}`}
              onTap={() => openAnew(() => ways.openCommunity(here, info.id, { info }))}
            />
          ))}
          {suggested.length > mostSuggested && (
            <button
              type="button"
              className={styles.all}
              data-testid="v4-side-more"
              onClick={() => openAnew(() => openCommunitiesList(here, "Discover", suggested))}
            >
              <Text>See all</Text>
            </button>
          )}
        </Card>
      )}
    </div>
  );
}

/**
 * The title is a text of the app and goes through `Text` as a heading; `testId` marks the whole
 * section.
 */
function Card({ title, testId, children }: { title: string; testId: string; children: ReactNode }) {
  return (
    <section className={styles.card} data-testid={testId}>
      <Text as="h2">{title}</Text>
      {children}
    </section>
  );
}

/**
 * Used for joined and suggested communities alike, so what a tap does is left to the caller. Title
 * and handle are the community's own words, hence verbatim, with one line each so that long ones
 * don't stretch the row.
 */
function Row({ info, onTap, testId }: { info: CommunityInfo; onTap: () => void; testId: string }) {
  return (
    <button type="button" className={styles.row} data-testid={testId} onClick={onTap}>
      <CommunityAvatar info={info} size={34} />
      <span className={styles.names}>
        <Text verbatim as="strong" maxLines={1}>
          {info.title}
        </Text>
        <Text verbatim maxLines={1}>
          {CommunityInfo.display(info)}
        </Text>
      </span>
    </button>
  );
}
