/*
 * Renders one community rule as a heading with its name, and below it a paragraph that is left out
 * while the body is empty.
 */
import type { CommunityRule } from "#records/zidure/communities/community-rule.ts";
import { Text } from "#ui/text/text.tsx";
import styles from "./identity.module.css";

export function RuleRow({ rule: { body, name } }: { rule: CommunityRule }) {
  return (
    <div className={styles.rule}>
      <Text verbatim as="h3">
        {name}
      </Text>
      {body && (
        <Text verbatim as="p">
          {body}
        </Text>
      )}
    </div>
  );
}
