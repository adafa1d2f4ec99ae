import { topic } from "../guide.ts";

/** Who can learn what, and what to do when something goes wrong. */
export const trust = [
  topic(
    "why_no_phone",
    "phone number 6, why no phone 9, email address 6, without a number 8",
    "A phone number or email address would tie your account to your name, and whoever takes it over could take the account. Velmura needs neither: your account is a set of keys, and people reach you by an invite that you hand them. Making a number findable is up to you; only a relay that is required to verify numbers can demand one.",
  ),
  topic(
    "ratchet",
    "ratchet 8, forward secrecy 9, session keys 7, protocol 5",
    "Each message has a key of its own, which is erased after use, and both sides keep mixing in fresh secrets. So keys that are stolen today open next to nothing that was sent before, and stop being of use as the chat goes on. What they do open, if somebody recorded it on its way, is what was written at the start of a chat before the first answer, and the last two weeks of what you wrote in each group.",
  ),
  topic(
    "quantum",
    "quantum computer 8, quantum 4, harvest now 9, quantum safe 7",
    "Somebody could record encrypted traffic today, to open it once a large quantum computer exists. Against that, Velmura’s keys also rest on ML-KEM-1024, for which no such attack is known, beside the usual ones.",
  ),
  topic(
    "metadata",
    "metadata 8, who i talk to 8, who i write to 8, social graph 8",
    "The relay sees which account an envelope is for, its size and time, and the network address of whoever is connected. Envelopes are sealed so that they don’t name their sender; where that isn’t possible, it learns who wrote to whom. It also sees whose keys you ask for, and passes on delivery receipts, typing signals and who is online.",
  ),
  topic(
    "zero_knowledge",
    "zero knowledge 9, can you read my 8, can velmura read 9, read my messages 7, see my messages 7, see my chats 7, read my chats 7, spy 5, spying 5",
    "Neither the makers of Velmura nor whoever runs your relay can read your messages, because the keys never leave your devices. The one exception is what somebody in the chat hands over themselves, as in a report.",
  ),
  topic(
    "relay_hacked",
    "relay is hacked 9, server is hacked 9, server gets hacked 9, data breach 8, breach 5",
    "Whoever breaks into a relay finds sealed envelopes, public keys and lists of devices, but no key to a message. Only tickets, reviews, reported messages and what is public in Zidure lie there readable. They could hold messages back, or try to pass off a false key for a new contact: safety numbers show that.",
  ),
  topic(
    "court",
    "court 6, police 6, subpoena 8, government 6, law enforcement 8, warrant 7, can the police 9, can the government 9",
    "Whoever runs a relay can hand over only what it has: account IDs, public keys, lists of devices with their times, sealed envelopes and files, fingerprints of findable numbers, a sealed phone number where it demands one, what is posted in Zidure, and tickets and reports that were sent to its board. They could be ordered to record network addresses. They have no key to your messages.",
  ),
  topic(
    "relay_down",
    "relay is down 9, server is down 9, outage 7, relay goes down 9, server goes down 9, server down 8, relay down 8",
    "While your relay is down, your chats stay readable and what you write waits on your disk. Everything leaves by itself when it is back. Calls can’t be started meanwhile, since the ringing passes through it.",
  ),
  topic(
    "why_trust",
    "why should i trust 9, trust 4, audit 6, audited 6",
    "You needn’t trust the relay, since it has no keys, and you can run your own. You do trust this program and the computer that it runs on. No independent audit of it has been published.",
  ),
  topic(
    "backdoor",
    "backdoor 8, back door 8, master key 8, secret access 7",
    "There is no master key, and no copy of your keys for anybody else. That is also why nobody can reset your account. Settings → About Velmura → Build attestation tells from which sources your build was made.",
  ),
  topic(
    "handle_why",
    "handle 4, username 6, what is a handle 8, colon 5",
    "A :Handle is the name that you show to the people you write to. It isn’t unique, and nobody can look you up by it, so it proves nothing: your Account ID and safety number do. Groups have two colons before their name.",
  ),
  topic(
    "servers_where",
    "where are the servers 9, where is the server 9, which country 7, hosted 6, data centre 7",
    "Your account lives at the one relay that your Velmura connects to, which may be on this very computer. Where that stands, and which law applies, is up to whoever runs it.",
  ),
  topic(
    "previews",
    "message preview 8, text in notifications 8, hide the text 7, the lock screen 6, my lock screen 6, on lock screen 6",
    "Settings → Notifications → Message previews decides whether a notification shows the text. It is opened on this device only. While Velmura is locked, a notification says only “New message”.",
  ),
  topic(
    "blank_envelope",
    "sealed sender 9, envelope 6, who sent 5",
    "Your message is put into a second envelope that only its reader can open, and your name is inside that one. So the relay sees whom it is for, but not whom it is from. Where the reader’s keys for that aren’t known yet, the relay does learn the sender.",
  ),
  topic(
    "push_privacy",
    "push notification 8, push service 8, firebase 7, wake 4",
    "No outside push service is used. While Velmura is locked, or goes on without its window, it keeps a small line to your relay, which tells that a message waits or a call rings, and never who it is from or what it says.",
  ),
  topic(
    "builder",
    "who made 7, who built 7, who created 7, developer 5, founder 6",
    "This guide has no names or addresses for the makers of Velmura, and I won’t make any up. To reach whoever looks after your relay, file a ticket under Settings → About Velmura → Contact support.",
  ),
  topic(
    "are_you_ai",
    "are you ai 9, are you an ai 9, are you a bot 9, are you human 9, language model 8, chatbot 6, are you a human 10, are you a person 9, are you a robot 9",
    "No. My answers were written in advance, and are picked on your device from a built-in guide by the words in your question. No model is consulted and nothing is sent anywhere, which is also why I sometimes miss.",
  ),
  topic(
    "name_meaning",
    "velmura mean 9, name mean 8, why the name 8, velmu 6",
    "This guide has no story behind the name. What it can tell you are Velmura’s own words: a :Handle is a name, a Veze a status line, a Reruv a notebook, a Ping a reminder, and Velmu is the mascot.",
  ),
  topic(
    "mission",
    "mission 7, why does velmura exist 9, purpose 5, make money 8, ads 5, free of charge 7, free 4, cost 5, price 5, subscription 6, have to pay 7, premium 5",
    "Velmura is for people who want to say things to each other and to nobody else. It collects nothing that could be sold, and your chats have no advertising. In Zidure, its public side, whoever runs your relay can let businesses advertise. Nothing in this build costs money.",
  ),
  topic(
    "ai_reading",
    "train ai 9, ai read 8, scan my 7, scanning 6, machine learning 7",
    "No service reads your messages, and nothing is trained on them. The warnings of abusive texts and explicit pictures are worked out on your own device, report to nobody, and can be turned off under Settings → Security.",
  ),
  topic(
    "compare",
    "compare 4, better than 7, different from 7, other messengers 8, other apps 6",
    "I can speak only for Velmura: no phone number or email, keys from twelve words, envelopes that don’t name their sender, encryption made to withstand quantum computers, and a relay that you can run yourself. It is young, and runs on computers only.",
  ),
  topic(
    "stolen_phone",
    "stolen 7, lost my phone 9, lost my laptop 9, lost my computer 9, lost device 8, stole 7, theft 7, lost my device 9, lost phone 8, lost laptop 8, remote wipe 9, lose my phone 9, lose my laptop 9, lose my computer 9, lose my device 9",
    "On another of your devices, open Settings → Account → Lost-device code and choose “Report my other devices lost”. All your other devices are then blocked, not only the lost one, and each erases itself, after it has tried to back up its chats, once Velmura is open on it and reaches the relay. If you have no other device, sign in on a new one with your twelve words: a report from there cuts them off at once, and erases them after 48 hours unless it is cancelled.",
  ),
  topic(
    "wipe",
    "wipe 7, erase everything 8, factory reset 8, start over 7, start fresh 7",
    "Settings → Account → Delete my identity on this device erases this account’s keys, chats and files from this computer. It can’t be undone. Your twelve words bring the account back, but not its history.",
  ),
  topic(
    "notif_ios",
    "iphone notifications 9, notifications on iphone 9, notifications on my iphone 9, ios notifications 9",
    "This build runs on computers, so it has no settings for an iPhone. Here, notifications come from your browser: Settings → Notifications shows whether it allows them, and what to do if it doesn’t.",
  ),
  topic(
    "notif_android",
    "android notifications 9, notifications on android 9, notifications on my android 9, battery optimisation 8",
    "This build runs on computers, so it has no settings for Android. Here, Settings → Notifications shows whether your browser allows notifications, and whether Velmura may go on running without its window.",
  ),
  topic(
    "msg_stuck",
    "stuck 6, not sent 7, not delivered 7, still sending 8, won t send 8, not sending 8, cant send 7, cannot send 7, failed to send 8, going through 7, n t send 7, n t sending 8, n t delivered 7, t get my message 9, t receive my message 9",
    "A message is “sending” until the relay has it, and Velmura keeps trying by itself. If it gives up, “Not sent · Try again” appears below it. One that is sent but not delivered waits at the relay until their Velmura runs.",
  ),
  topic(
    "restore_how",
    "restore 6, new computer 7, new phone 7, sign back in 8, get my account back 9, new laptop 7, new device 5, log in 5, login 6, sign in 5, recover my account 9, recover account 9, account back 7",
    "On the new computer, start Velmura with the relay that you used before, choose “I already use Velmura” and “Restore my account”, and type your twelve words, and your PIN if you have set one. Your account and Account ID come back. Velmura then asks for a backup, which brings back your chats. If you still have the old computer, there is an easier way: on that one, choose Settings → Account → Linked devices → Move to a new device.",
  ),
  topic(
    "group_caps",
    "group size 9, how many people 8, how many members 9, member limit 9, group limit 9",
    "A group has up to 64 members, you included, and each of them can have several devices. In a group of more than sixteen, nobody is shown as typing, to save everybody’s connection.",
  ),
  topic(
    "export_what",
    "export 5, export chat 8, export a chat 8, transcript of a chat 9, download my data 8, import 6",
    "Right-click a chat of two and choose “Export chat”. A readable transcript is plain text, so keep it somewhere safe. Settings → Back-Up & Storage → Export contacts saves names and Account IDs, and no messages; “Import contacts” beside it reads that file.",
  ),
  topic(
    "bug_report",
    "bug 6, crash 6, report a bug 9, not working 3, broken 4, error 3, crashed 6, crashing 6, crashes 6, freeze 5, frozen 5, problem 3, glitch 6, n t work 3",
    "Tell it under Settings → About Velmura → Contact support: what you did, what you expected, and what happened. The diagnostics log goes along unless you switch that off. It has no messages, keys or names, and you can read it first.",
  ),
  topic(
    "roadmap_next",
    "roadmap 8, coming soon 7, what s next 7, planned 5, future features 8",
    "Some things wait for others: calls aren’t written down as text, the Shop is empty, and Velm can’t be bought. I can’t promise dates. Settings → About Velmura → Check for updates finds a newer build when there is one.",
  ),
  topic(
    "docs",
    "documentation 7, docs 6, readme 7, whitepaper 7, white paper 7",
    "The folder that Velmura came in has a README, a map of how it is built, and guides for whoever runs a relay. For using it, ask me here. The terms and the privacy policy are under Settings → About Velmura.",
  ),
  topic(
    "settings_where",
    "settings 3, where are the settings 9, open settings 7, preferences 5",
    "Click your avatar above the list of chats and choose Settings. Its pages are Account, Experience, Notifications, Back-Up & Storage, Privacy, Zidure, Security and About Velmura.",
  ),
];
