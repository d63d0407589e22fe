/*
 * Draws the project, epic and story filters of a board. The caller owns the values: each pick is
 * passed up as a complete new set of all three, and nothing is kept here.
 */
import { Select } from '../../kit/select.js';

/** Each value is an id as text, or "all". */
export interface BoardFilterValues {
  project: string;
  epic: string;
  story: string;
}
export const DEFAULT_BOARD_FILTERS: BoardFilterValues = { project: 'all', epic: 'all', story: 'all' };

type Options = readonly { value: string; label: string }[];

interface FilterSelectProps {
  label: string;
  /** The label of the first choice, which does not filter. */
  all: string | null;
  options: Options;
  value: string;
  onChange: (value: string) => void;
}

function FilterSelect({ label, all, options, value, onChange }: FilterSelectProps) {
  // With a null `all`, the options stand alone, so the value has to be one of them for the title
  // to be found.
  const choices = all ? [{ value: 'all', label: all }, ...options] : options;
  return (
    <Select
      aria-label={label}
      prefix={label}
      title={choices.find(choice => choice.value === value)?.label}
      className="w-auto max-w-52"
      options={choices}
      value={value}
      onChange={onChange}
    />
  );
}

interface BoardFilterSelectsProps {
  values: BoardFilterValues;
  onChange: (values: BoardFilterValues) => void;
  projects: Options;
  epics: Options;
  stories: Options;
  /** Whether "All projects" is a choice. */
  allProjects?: boolean;
}

/**
 * Picking a project sets the other two back to "all", as they may belong to the old project:
 * project 3 with epic 7 and story 9 becomes project 5, all, all. Picking an epic or a story
 * changes just that value. A filter without options is left out, but the project filter stays
 * while "All projects" is a choice.
 */
export function BoardFilterSelects({ values, onChange, projects, epics, stories, allProjects = true }: BoardFilterSelectsProps) {
  return (
    <>
      {(allProjects || projects.length > 0) && (
        <FilterSelect
          label="Project"
          all={allProjects ? 'All projects' : null}
          options={projects}
          value={values.project}
          onChange={project => onChange({ ...DEFAULT_BOARD_FILTERS, project })}
        />
      )}
      {epics.length > 0 && (
        <FilterSelect
          label="Epic"
          all="All epics"
          options={epics}
          value={values.epic}
          onChange={epic => onChange({ ...values, epic })}
        />
      )}
      {stories.length > 0 && (
        <FilterSelect
          label="Story"
          all="All stories"
          options={stories}
          value={values.story}
          onChange={story => onChange({ ...values, story })}
        />
      )}
    </>
  );
}
