import { BookOpen, FileText, Folder } from 'lucide-react';

/** The entry's emoji, or else the icon of its type. An entry without a type is a page. */
export function NodeIcon({ node: { icon, type } }: { node: { icon: string; type?: string } }) {
  if (icon)
    return (
      <span aria-hidden className="flex w-3.5 flex-none justify-center text-base leading-none text-foreground">
        {icon}
      </span>
    );
  if (type === 'book') return <BookOpen className="text-muted-foreground" />;
  if (type === 'folder') return <Folder className="text-muted-foreground" />;
  return <FileText className="text-muted-foreground" />;
}
