import { topic } from "../guide.ts";

/** The public side and work accounts. */
export const publicSide = [
  topic(
    "echoes",
    "zidure 7, public side 7, public post 7, public feed 7",
    "Zidure is the public side of Velmura, for posts that anybody can read, apart from your private chats. Its tab asks you to agree to its terms first. There you read Clips, which are short, and Chapters, which are long, and “New post” writes one. Nothing from your chats ever appears there.",
  ),
  topic(
    "voices",
    "at handle 7, public handle 8, public name 7, follower 6",
    "An @handle is your name on the public side, Zidure. It asks for one before your first post, and it can't be changed later. Your :Handle is something else: only the people you write to see it, and those who are given your invite or your card, and nobody can look you up by it.",
  ),
  topic(
    "echo_requests",
    "zidure request 9, message from zidure 9, request from a post 9",
    "Requests from Zidure would let somebody who read a public post ask for a private chat. They are not in this build, so nobody can reach you that way. A stranger needs your Account ID, which is in your invite, on your card and in the groups you share, or a number that you have made findable.",
  ),
  topic(
    "work_accounts",
    "work account 8, organisation 7, organization 7, employer 6, company account 8",
    "Work accounts, which an organisation hands out and sets rules for, are not in this build. You can keep a second account of your own for work: click your avatar and choose “Add account”.",
  ),
  topic(
    "resound",
    "resound 8, repost 7, share a post 7",
    "On the public side, Zidure, a post can be reposted under your @handle with the arrows below it. In your private chats you can pass a message on with Forward in its menu, unless its sender has forbidden that.",
  ),
  topic(
    "frequencies",
    "frequency 7, frequencies 7, hashtag 7, trending 6",
    "Words that begin with # are tags of public posts, and Search in Zidure finds what was posted under them. To sort your own chats by topic, put them into circles: right-click a chat and choose “Add to circle”.",
  ),
  topic(
    "communities",
    "community 7, communities 7, varo 8, channel 4",
    "A Varo is a community with a handle of its own. It is not in this build. For up to 64 people who are to write to each other in private, make a group: “New chat”, then “Create ::New group”.",
  ),
  topic(
    "velm_echoes",
    "coin 7, wallet 7, tip somebody 7, buy 4, shop 5",
    "This build has no coins and no wallet, its Shop is empty, and nothing in it costs money. A payment request in a chat only passes the details on: the payment itself happens in your own payment app.",
  ),
  topic(
    "echo_pictures",
    "post a picture 8, public picture 8, post a photo 8, post a clip 8",
    "In Zidure, “New post” takes pictures, a clip or a voice note, which anybody can see then. Every picture that you send in a chat goes, sealed, to the people of that one chat, and to nobody else.",
  ),
  topic(
    "business_portal",
    "business 6, portal 6, admin console 8, enterprise 6",
    "There is no portal for businesses in this build, and no kind of account that an administrator could read or manage. Each account belongs to whoever has its twelve words.",
  ),
  topic(
    "verified_badge",
    "badge 6, blue check 8, verified badge 9, get verified 8",
    "Nobody can buy or apply for a badge. The mark beside :Velmura means that its key is built into the program. Beside any other name it means that you yourself have marked that person as verified, after comparing safety numbers.",
  ),
  topic(
    "echo_mentions",
    "mention in a post 9, tagged in a post 9, public mention 9",
    "In a public post, @ and a handle names somebody, who is told of it. In a chat you can mention somebody by typing a colon and the beginning of their :Handle.",
  ),
];
