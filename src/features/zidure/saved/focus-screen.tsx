/*
 * Lists the user's collections, with a search field above them. What is typed narrows the
 * collections by name and also brings up saved posts whose own words match. With an empty field
 * there are no post rows, and chips that count the saved posts by topic stand below the
 * collections instead. A tap on a collection or a chip opens the same detail page, given an id in
 * one case and a topic's code in the other, while a long press on a collection opens its menu.
 */
import { type CSSProperties, useState } from "react";
import { searchable } from "#core/searchable.ts";
import type { EchoTopic } from "#records/zidure/topics.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLongPress } from "#ui/gestures/long-press.ts";
import type { Words } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { VelmuraSearchField } from "#ui/text/search-field.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import { V4Empty } from "../elements/pages/v4-empty.tsx";
import { topicIcon } from "../elements/topics/topic-icons.ts";
import { echoesRoute } from "../front/routes.tsx";
import type { EchoFocus, SavedPost } from "../state/v4-records.ts";
import { CollectionRow } from "./collection-row.tsx";
import { FiledPost } from "./filed-post.tsx";
import { V4FocusDetail } from "./focus-detail.tsx";
import { focusMenu, newFocus } from "./focus-menu.tsx";
import styles from "./saved.module.css";
import { countOf, topicOf, wordsOf } from "./words.ts";

const keyOf = ({ key }: SavedPost) => key;

/** The user's collections of posts, and a search in them. */
export function V4FocusScreen() {
  const here = usePlace();
  const { collections } = useAppState().zidure;
  // Read through useApp, so that the page follows changes made elsewhere, such as in the menu or
  // the detail page.
  const { all, saved } = useApp(() => ({ all: collections.all, saved: collections.saved }));
  const [search, setSearch] = useState("");
  const query = search.trim().toLowerCase();
  // An empty query is part of every name, so all collections show until something is typed.
  const shown = all.filter(({ name }) => searchable(name).includes(searchable(query)));
  // Without the check for a query, the empty string would match every saved post and list them
  // all. Title and text are searched as one string.
  const found = query ? saved.filter((post) => wordsOf(post).toLowerCase().includes(query)) : [];
  const bar = (
    <VelmuraAppBar
      title="Reruv"
      home={false}
      actions={
        <>
          <IconButton
            icon="add"
            size={24}
            label="New Reruv"
            data-testid="v4-focus-add"
            onClick={() => newFocus(here)}
          />
          <V4HomeMark />
        </>
      }
    />
  );
  return (
    <PageScaffold appBar={bar}>
      <div className={styles.search}>
        <VelmuraSearchField hint="Search Reruv" value={search} onChange={setSearch} />
      </div>
      {all.length === 0 && (
        <V4Empty
          icon="centerFocusStrong"
          title="No Reruv yet"
          text={`Tap the Reruv button under any post to file it into a Reruv of your own: by topic, by idea, by anything. It stays on this ${here.app.program.platform.device.word}.`}
        />
      )}
      {shown.map((one) => (
        <Collection key={one.id} collection={one} />
      ))}
      {found.length > 0 && (
        <Text as="h2" className={styles.heading}>
          In your Reruv
        </Text>
      )}
      <RowsInSight name="In your Reruv" items={found} keyOf={keyOf}>
        {(post, tabIndex) => <FiledPost post={post} tabIndex={tabIndex} />}
      </RowsInSight>
      {query === "" && all.length > 0 && <Topics saved={saved} />}
    </PageScaffold>
  );
}

function Collection({ collection }: { collection: EchoFocus }) {
  const here = usePlace();
  // The row spreads these handlers before its own onClick, so the tap that opens the collection is
  // the one that stands.
  const press = useLongPress(() => void focusMenu(here, collection));
  return (
    <CollectionRow
      name={collection.name}
      subtitle={useSubtitle(collection)}
      trailing={<Icon name="chevronRight" />}
      testId={`v4-focus-row-${collection.id}`}
      {...press}
      onClick={() => void echoesRoute(here, V4FocusDetail, { id: collection.id })}
    />
  );
}

function useSubtitle(collection: EchoFocus): Words {
  const { collections } = useAppState().zidure;
  // The first key is taken for the newest post, so the subtitle is right only while the store puts
  // new keys in front.
  const [newest] = collection.keys;
  if (!newest) return "Empty";
  const post = collections.savedCard(newest);
  // The number fills the {0} in the counting words, and the newest post's words fill {1}. Three
  // keys, the first of a post that says "Hello", give "3 posts · Hello". If no card is found for
  // that key, nothing follows the dot.
  return [`${countOf(collection)} · {1}`, collection.keys.length, post ? wordsOf(post) : ""];
}

function Topics({ saved }: { saved: readonly SavedPost[] }) {
  const here = usePlace();
  // Keyed by the topic object and not its code, so posts add up only while the same code gives the
  // same object. A Map keeps the order of insertion, so the chips stand in the order their topics
  // first turn up in the saved posts.
  const counts = new Map<EchoTopic, number>();
  for (const post of saved) {
    const topic = topicOf(post);
    // Community posts are passed over here, since no card is read from them and so no topic. Posts
    // on topics a, b and a give a 2 and b 1.
    if (topic) counts.set(topic, (counts.get(topic) ?? 0) + 1);
  }
  // Otherwise the heading would stand over an empty row.
  if (counts.size === 0) return null;
  return (
    <>
      <Text as="h2" className={styles.heading}>
        By topic
      </Text>
      <div className={styles.topics}>
        {[...counts].map(([topic, count]) => (
          <button
            key={topic.code}
            type="button"
            className={styles.chip}
            style={{ "--tone": topic.colour } as CSSProperties}
            data-testid={`v4-focus-bytopic-${topic.code}`}
            onClick={() => void echoesRoute(here, V4FocusDetail, { topic: topic.code })}
          >
            <Icon name={topicIcon(topic)} size={18} />
            <Text>{topic.label}</Text>
            <Text verbatim>{`· ${count}`}</Text>
          </button>
        ))}
      </div>
    </>
  );
}
