/*
 * Shows the comments and the activity of a task in two tabs, with a box to write a new comment.
 * The text goes from the sent-draft hook to addTaskComment, and the comment that comes back is
 * handed to the parent through onCommentPosted. The list is drawn from props alone, so a new
 * comment appears only once the parent passes it back in. Both lists turn a first name, a last
 * name and a photo into an avatar and a full name with the same helpers.
 */
import { memo, useRef } from 'react';
import { photoUrl } from '../../api/photo.js';
import type { Source } from '../../api/source.js';
import { addTaskComment } from '../../api/tasks.js';
import { Avatar, type AvatarProps } from '../../kit/avatar.js';
import { Button } from '../../kit/button.js';
import { Tab, TabList, TabPanel, Tabs } from '../../kit/tabs.js';
import { TextArea } from '../../kit/text-area.js';
import { WrittenText } from '../../shared/markup/WrittenText.js';
import { UnsureNote } from '../../shared/fields/DraftNotes.js';
import { useSentDraft } from '../../shared/fields/use-sent-draft.js';
import { formatCommentTime } from './task-dates.js';
import type { TaskActivity, TaskComment } from '../../api/task-detail.js';

/**
 * Spreading a string splits it by code points, so a first character such as an emoji is not cut in
 * half. 'ada' and 'lovelace' give 'AL', a missing last name gives 'A', and two missing or empty
 * names give '?'.
 */
const nameInitials = (first: string | null | undefined, last: string | null | undefined): string =>
  [first, last]
    .map(name => [...(name ?? '')][0] ?? '')
    .join('')
    .toUpperCase() || '?';

interface Person {
  first: string | null | undefined;
  last: string | null | undefined;
  photo: string | null | undefined;
}
/**
 * Missing and empty parts are dropped before the join, so a person with only a first name gets no
 * trailing space. Without either name the result is an empty string, while the initials are then
 * '?'.
 */
const fullName = ({ first, last }: Person) => [first, last].filter(Boolean).join(' ');

const PersonAvatar = ({ person, source, ...props }: { person: Person; source: Source } & Pick<AvatarProps, 'size'>) => (
  <Avatar
    name={fullName(person)}
    initials={nameInitials(person.first, person.last)}
    src={photoUrl(person.photo, source)}
    className="mt-px"
    {...props}
  />
);

/** Memoised, since the list renders at each key press in the comment box. */
const Comment = memo(function Comment({ comment, source }: { comment: TaskComment; source: Source }) {
  const { author_name: first, author_last_name: last, author_photo: photo, body } = comment;
  // This new object does not defeat the memo, which compares only the comment and the source. The
  // memo helps as long as the parent keeps the same object for an unchanged comment.
  const person = { first, last, photo };
  return (
    <li className="flex gap-2.5">
      <PersonAvatar person={person} source={source} size="md" />
      <div className="min-w-0 flex-1">
        <p>
          <bdi className="font-medium">{fullName(person)}</bdi>{' '}
          <span className="pl-1 text-sm text-muted-foreground">{formatCommentTime(comment.dt_created || comment.created)}</span>
        </p>
        <WrittenText text={body} source={source} />
      </div>
    </li>
  );
});

export interface TaskCommentListProps {
  taskId: number;
  source: Source;
  comments: readonly TaskComment[];
  onCommentPosted: (comment: TaskComment) => void;
}

export function TaskCommentList({ taskId, source, comments, onCommentPosted }: TaskCommentListProps) {
  // The key holds the source as well as the id, because tasks from two sources can have the same
  // number and must not share a draft.
  const { value: text, setValue: setText, isSending, isUnsure, send } = useSentDraft(`comment task ${source} ${taskId}`, '');
  const area = useRef<HTMLTextAreaElement>(null);
  const post = () => {
    // The button is disabled for blank text, but the key shortcut in the box calls this function
    // too, so the check is also needed here.
    if (!text.trim()) return;
    area.current!.focus(); // the button is disabled when the field is empty, and would lose the focus
    // The parent hears of the comment only after addTaskComment has resolved. If it rejects,
    // onCommentPosted is skipped and the error goes to send. Only the posted text is trimmed, not
    // the text in the box.
    void send(async comment => onCommentPosted(await addTaskComment(taskId, comment.trim(), source)));
  };
  return (
    <div className="flex max-w-[76ch] flex-col gap-4">
      {comments.length === 0 ? (
        <p className="text-muted-foreground">No comments yet.</p>
      ) : (
        <ol className="flex flex-col gap-4">
          {comments.map(comment => (
            <Comment key={comment.id} comment={comment} source={source} />
          ))}
        </ol>
      )}
      <div>
        <TextArea
          ref={area}
          rows={3}
          aria-label="Comment"
          placeholder="Add a comment"
          value={text}
          onChange={event => setText(event.target.value)}
          onKeyDown={event => {
            // Enter alone still starts a new line. The metaKey is Command on a Mac.
            if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) post();
          }}
        />
        <UnsureNote shown={isUnsure} what="the comment" />
        <div className="mt-2 flex justify-end">
          <Button busy={isSending} disabled={!text.trim()} onClick={post}>
            Comment
          </Button>
        </div>
      </div>
    </div>
  );
}

const TaskActivityList = ({ activities, source }: { activities: readonly TaskActivity[]; source: Source }) =>
  activities.length === 0 ? (
    <p className="text-muted-foreground">No activity yet.</p>
  ) : (
    <ol className="flex max-w-[76ch] flex-col gap-2.5">
      {activities.map(({ id, user_name: first, user_last_name: last, user_photo: photo, action, at }) => (
        <li key={id} className="flex gap-2.5">
          <PersonAvatar person={{ first, last, photo }} source={source} />
          <div className="min-w-0 flex-1">
            <p className="[overflow-wrap:anywhere]">
              <bdi className="font-medium">{fullName({ first, last, photo })}</bdi>{' '}
              <span className="text-muted-foreground">{action}</span>
            </p>
            <p className="text-sm text-muted-foreground">{formatCommentTime(at)}</p>
          </div>
        </li>
      ))}
    </ol>
  );

export interface TaskDiscussionTabsProps extends TaskCommentListProps {
  activities: readonly TaskActivity[];
}

/**
 * The rest object holds exactly the props of the comment list, so a prop added there passes
 * through without a change here. The activity list takes its source from it as well.
 */
export const TaskDiscussionTabs = ({ activities, ...comments }: TaskDiscussionTabsProps) => (
  <Tabs defaultValue="comments">
    <TabList inner>
      <Tab value="comments">Comments</Tab>
      <Tab value="activity">Activity</Tab>
    </TabList>
    <TabPanel value="comments" className="pt-4">
      <TaskCommentList {...comments} />
    </TabPanel>
    <TabPanel value="activity" className="pt-4">
      <TaskActivityList activities={activities} source={comments.source} />
    </TabPanel>
  </Tabs>
);
