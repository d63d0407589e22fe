/**
 * Joins icon and title with a space; without an icon, the title stands alone.
 */
export const iconAndTitle = ({ icon, title }: { icon: string; title: string }): string => (icon ? `${icon} ${title}` : title);
