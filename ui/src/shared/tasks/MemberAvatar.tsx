import { cut } from '#contract/text.js';
import type { Member } from '../../api/backlog.js';
import { photoUrl } from '../../api/photo.js';
import type { Source } from '../../api/source.js';
import { Avatar, type AvatarProps } from '../../kit/avatar.js';

export const memberName = ({ raw_name, name }: Pick<Member, 'raw_name' | 'name'>): string => raw_name || name;

const memberInitials = ({ short_name, raw_name }: Pick<Member, 'short_name' | 'raw_name'>): string =>
  short_name || cut(raw_name ?? '', 2).toUpperCase() || '?';

interface MemberAvatarProps extends Omit<AvatarProps, 'name' | 'initials' | 'src'> {
  member: Member;
  /** The server on which the member has an account. */
  source: Source;
}

/** The avatar of a project member. Set `title` to the name where the name is not written beside it. */
export const MemberAvatar = ({ member, source, ...props }: MemberAvatarProps) => (
  <Avatar name={memberName(member)} initials={memberInitials(member)} src={photoUrl(member.photo, source)} {...props} />
);
