"GameInfo"
{
	"game"	"Village"

	// Files are looked for in this order; the first mod is the one that is worked on.
	"mods"
	{
		"village"	""
		"core"		"readonly"
	}

	"Tolmer"
	{
		"fgd_files"
		{
			"scripts/village.fgd"	""
		}
		"DefaultPointEntity"	"prop_static"
		"DefaultSolidEntity"	"trigger_area"
		"GameFeatureSet"	"Generic"
	}

	"ModelDoc"
	{
		"models_gamedata"	"scripts/models.fgd"
		"features"		"animgraph;modelconfig;editorconfig"
	}
}
