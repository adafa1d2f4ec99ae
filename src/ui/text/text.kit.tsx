/*
 * Shows samples of `Text` side by side: plain, cut to one or two lines, verbatim, selectable, with
 * a slot, nested and with a spoken label.
 */
import styles from "../kit/kit.module.css";
import { Text } from "./text.tsx";

export function Texts() {
  // "Call {0}?" has to stay a quoted string: bare in JSX, {0} would be an expression that prints
  // 0, and "Ann" would have no slot.
  return (
    <div className={styles.tiles}>
      <Text as="p">A sentence of the application, as long as it has to be.</Text>
      <Text as="p" maxLines={1}>
        One line, and what is longer ends in an ellipsis.
      </Text>
      <Text as="p" maxLines={2}>
        Two lines, and what doesn't fit into them ends in an ellipsis as well, wherever that may be.
      </Text>
      <Text as="p" verbatim>
        Donaudampfschifffahrtsgesellschaftskapitän
      </Text>
      <Text as="p" selectable>
        Only a text that says so can be selected, as this one can.
      </Text>
      <Text as="p" slots={["Ann"]}>
        {"Call {0}?"}
      </Text>
      <Text as="p">
        <Text>Parts of a line, </Text>
        <Text as="strong">each with a form of its own</Text>
      </Text>
      <Text as="p" label="3 unread messages">
        3
      </Text>
    </div>
  );
}
